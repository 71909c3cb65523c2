import { useState } from 'react';
import { useFormContext, useWatch } from 'react-hook-form';

import { type ServerCfg, useServerQuery, useServerSource } from '../../api/server_source';
import type { ConfigCheck } from '../../api/types';
import { Button } from '../../components/button';
import { TextAreaField } from '../../components/fields';
import { FileBrowser, parentDirectory } from '../../components/file_browser';
import { Form } from '../../components/form';
import { Panel } from '../../components/page';
import { useUrlParams } from '../../components/paging';
import { Badge, Empty, Query } from '../../components/states';
import { confirmDiscard } from '../../components/unsaved_changes';
import { ConfigChecks } from './config_checks';

// Replaces the value in every line that sets the variable. A missing line becomes the first: the file
// often ends by loading a map, which has to find the value.
function withSetting(contents: string, key: string, value: string): string {
  const quoted = '"[^"\\n]*"?';
  const upToComment = '(?:[ \\t]*(?!//)\\S)+';
  const line = new RegExp(
    `^([ \\t]*set[asu]?[ \\t]+"?${key}"?[ \\t]+)(?:${quoted}|${upToComment})`,
    'gim',
  );
  if (line.test(contents)) return contents.replace(line, (_, start) => `${start}"${value}"`);
  return `set ${key} "${value}"\n${contents}`;
}

// The checks and the editor for the server's configuration file, or the one in the `path` parameter.
export function ServerCfgPage() {
  const source = useServerSource();
  const [params, update] = useUrlParams();
  const [isBrowsing, setIsBrowsing] = useState(false);
  const chosenPath = params.get('path') ?? undefined;
  const file = useServerQuery(['server-cfg', chosenPath], (source) => source.serverCfg(chosenPath));

  const open = (path: string) => {
    setIsBrowsing(false);
    if (confirmDiscard()) update({ path });
  };

  return (
    <Panel
      title="server.cfg"
      description={file.data?.path ?? chosenPath}
      actions={<Button onClick={() => setIsBrowsing(true)}>Open a file</Button>}
    >
      <Query query={file}>
        {(cfg) =>
          cfg ? (
            <Editor key={cfg.path} cfg={cfg} />
          ) : (
            <Empty>
              No server.cfg is configured. Set its path on the Game server tab, or open a file.
            </Empty>
          )
        }
      </Query>
      {isBrowsing && (
        <FileBrowser
          browse={source.browse}
          start={parentDirectory(file.data?.path ?? '')}
          onSelect={open}
          onClose={() => setIsBrowsing(false)}
        />
      )}
    </Panel>
  );
}

function Editor({ cfg }: { cfg: ServerCfg }) {
  const source = useServerSource();
  // A textarea turns CRLF into LF, so the file's line ends are restored when saving.
  const lineEnd = cfg.contents.includes('\r\n') ? '\r\n' : '\n';
  return (
    <Form
      values={{ contents: cfg.contents.replaceAll('\r\n', '\n') }}
      onSubmit={({ contents }) =>
        source.saveServerCfg(cfg.path, contents.replaceAll('\n', lineEnd))
      }
      success="The file was saved. Restart the game server to apply it."
    >
      <ConfigChecks checks={cfg.checks} action={(check) => <FixButton check={check} />} />
      <TextAreaField
        name="contents"
        label="Contents"
        className="monospace"
        rows={20}
        wrap="off"
        spellCheck={false}
        autoCapitalize="off"
      />
    </Form>
  );
}

// Applies the fix to the text in the editor; saving is left to the user.
function FixButton({ check: { fix_key: key, fix_value: value } }: { check: ConfigCheck }) {
  const form = useFormContext();
  const contents: string = useWatch({ name: 'contents' });
  // An empty fix for a password means that the user has to choose one.
  if (!key || value == null || (value === '' && /password/i.test(key))) return null;
  const fixed = withSetting(contents, key, value);
  if (fixed === contents) return <Badge tone="info">Save to apply</Badge>;
  return (
    <Button
      small
      aria-label={`Fix ${key}`}
      onClick={() => form.setValue('contents', fixed, { shouldDirty: true })}
    >
      Fix
    </Button>
  );
}
