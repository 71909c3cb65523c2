import { useId, useState } from 'react';
import { useFormContext } from 'react-hook-form';

import { useApiQuery } from '../api/queries';
import type { DirectoryListing } from '../api/types';
import { Button } from './button';
import { Dialog } from './dialog';
import { formatBytes } from './format';
import { Icon } from './icon';
import { Empty, Query } from './states';

// Lists a directory on the bot's host. The empty path is the API's start directory.
export type Browse = (path: string) => Promise<DirectoryListing>;

export function parentDirectory(path: string): string {
  return path.includes('/') ? path.replace(/\/[^/]*$/, '') || '/' : '';
}

interface FileBrowserProps {
  browse: Browse;
  start?: string;
  onSelect: (path: string) => void;
  onClose: () => void;
}

export function FileBrowser({ browse, start = '', onSelect, onClose }: FileBrowserProps) {
  const [path, setPath] = useState(start);
  const listing = useApiQuery(['browse', useId(), path], () => browse(path));

  return (
    <Dialog title="Choose a file" onClose={onClose}>
      <Query query={listing}>
        {({ path, parent = path === '/' ? null : parentDirectory(path), entries }) => (
          <>
            <div className="row spread">
              <code>{path}</code>
              <Button small disabled={parent === null} onClick={() => setPath(parent!)}>
                <Icon name="up" /> Parent folder
              </Button>
            </div>
            {entries.length === 0 && <Empty>This folder has no matching files.</Empty>}
            <ul className="file-list">
              {entries.map(({ name, is_dir, size }) => {
                const child = `${path.replace(/\/$/, '')}/${name}`;
                return (
                  <li key={name}>
                    <button
                      type="button"
                      onClick={() => (is_dir ? setPath(child) : onSelect(child))}
                    >
                      <Icon name={is_dir ? 'folder' : 'file'} />
                      <span>{name}</span>
                      {!is_dir && <small className="quiet">{formatBytes(size)}</small>}
                    </button>
                  </li>
                );
              })}
            </ul>
          </>
        )}
      </Query>
      {listing.error && path !== '' && (
        <Button onClick={() => setPath('')}>Go to the start folder</Button>
      )}
    </Dialog>
  );
}

// Fills the form field `name` with a path. Meant as the `addon` of a TextField.
export function BrowseButton({ name, browse }: { name: string; browse: Browse }) {
  const form = useFormContext();
  const [isOpen, setIsOpen] = useState(false);
  const select = (path: string) => {
    form.setValue(name, path, { shouldDirty: true });
    setIsOpen(false);
  };
  return (
    <>
      <Button onClick={() => setIsOpen(true)}>Browse</Button>
      {isOpen && (
        <FileBrowser
          browse={browse}
          start={parentDirectory(form.getValues(name) ?? '')}
          onSelect={select}
          onClose={() => setIsOpen(false)}
        />
      )}
    </>
  );
}
