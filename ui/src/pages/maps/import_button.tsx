import { useServerSource } from '../../api/server_source';
import { ActionButton } from '../../components/button';

// Downloads a file of the map repository to the game server.
export function ImportButton({ filename }: { filename: string }) {
  const source = useServerSource();
  return (
    <ActionButton
      small
      aria-label={`Import ${filename}`}
      action={() => source.importMap(filename)}
      success={`Imported ${filename}. The game server can load it after a restart.`}
    >
      Import
    </ActionButton>
  );
}
