import { useLayoutEffect, useRef } from 'react';

import { Button } from './button';
import { toast } from './toast';

// The output of a program. It follows new text unless the user has scrolled up.
export function Output({ label, text }: { label: string; text: string }) {
  const element = useRef<HTMLPreElement>(null);
  const isAtEnd = useRef(true);
  useLayoutEffect(() => {
    if (isAtEnd.current) element.current!.scrollTo(0, element.current!.scrollHeight);
  }, [text]);

  return (
    <pre
      ref={element}
      className="output"
      role="log"
      aria-label={label}
      aria-live="off"
      tabIndex={0}
      onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
        isAtEnd.current = scrollHeight - scrollTop - clientHeight < 30;
      }}
    >
      {text}
    </pre>
  );
}

export function CopyableText({ label, text }: { label: string; text: string }) {
  const element = useRef<HTMLPreElement>(null);
  const copy = async () => {
    getSelection()?.selectAllChildren(element.current!);
    try {
      await navigator.clipboard.writeText(text);
    } catch {
      // The clipboard API does not exist on a page that is served over plain HTTP.
      if (!document.execCommand('copy')) return toast('Copy the selected text.', 'danger');
    }
    toast('Copied.');
  };

  return (
    <div className="copyable" role="group" aria-label={label}>
      <pre ref={element} className="output">
        {text}
      </pre>
      <Button onClick={copy}>Copy</Button>
    </div>
  );
}
