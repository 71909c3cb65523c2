import { useState } from 'react';
import { useWatch } from 'react-hook-form';

import { useServerSource } from '../../api/server_source';
import type { GameLogCheck } from '../../api/types';
import { ActionButton } from '../../components/button';
import { TextField } from '../../components/fields';
import { BrowseButton } from '../../components/file_browser';
import { Notice } from '../../components/states';

// The form fields `game_log` and `server_cfg_path`, with the game-log check and a file browser
// (the API lists only .cfg files).
export function GameFileFields() {
  const source = useServerSource();
  const path: string = useWatch({ name: 'game_log' }) ?? '';
  const [check, setCheck] = useState<GameLogCheck & { checkedPath: string }>();
  const runCheck = async () =>
    setCheck({ ...(await source.checkGameLog(path)), checkedPath: path });

  return (
    <>
      <TextField
        name="game_log"
        label="Game log"
        hint="Without it the bot sees neither chat commands nor kills."
        addon={<ActionButton action={runCheck}>Check</ActionButton>}
      />
      {check?.checkedPath === path && (
        <Notice tone={check.ok ? 'success' : 'danger'}>{check.message}</Notice>
      )}
      <TextField
        name="server_cfg_path"
        label="server.cfg"
        addon={<BrowseButton name="server_cfg_path" browse={source.browse} />}
      />
    </>
  );
}
