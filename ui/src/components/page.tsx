import { type ReactNode, createContext, useContext, useEffect, useId } from 'react';
import { Link } from 'wouter';

import { GameText, withoutColors } from './game_text';
import { Icon } from './icon';
import { Empty } from './states';

const InsidePage = createContext(false);

function useDocumentTitle(title: string | null) {
  useEffect(() => {
    if (title !== null) document.title = `${withoutColors(title)} – Quorvane`;
  }, [title]);
}

interface PageProps {
  title: string; // may contain colour codes
  subtitle?: ReactNode;
  actions?: ReactNode;
  back?: { to: string; label: string };
  children: ReactNode;
}

// A heading and a column of content. Inside another Page (an area shown for a managed server) the
// outer heading is the only one.
export function Page({ title, subtitle, actions, back, children }: PageProps) {
  const isNested = useContext(InsidePage);
  useDocumentTitle(isNested ? null : title);
  return (
    <div className="page">
      {(!isNested || subtitle || actions) && (
        <div className="page-header">
          <div>
            {back && <BackLink {...back} />}
            {!isNested && (
              <h1>
                <GameText text={title} />
              </h1>
            )}
            {subtitle && <div className="subtitle">{subtitle}</div>}
          </div>
          {actions && <div className="row">{actions}</div>}
        </div>
      )}
      <InsidePage value>{children}</InsidePage>
    </div>
  );
}

export function BackLink({ to, label }: { to: string; label: string }) {
  return (
    <Link className="back-link" to={to}>
      <Icon name="back" />
      {label}
    </Link>
  );
}

// A single panel in the middle of the window, for pages without navigation.
export function CenteredPage({
  title,
  wide,
  children,
}: {
  title: string;
  wide?: boolean;
  children: ReactNode;
}) {
  useDocumentTitle(title);
  return (
    <main className="centered-page">
      <div className={wide ? 'panel stack wide' : 'panel stack'}>
        <h1>
          <img src="/icon.svg" alt="" width="36" height="36" />
          {title}
        </h1>
        {children}
      </div>
    </main>
  );
}

interface PanelProps {
  title?: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
  className?: string;
  children: ReactNode;
}

// A bordered section. Tables reach its edges; other content is padded.
export function Panel({ title, description, actions, className = '', children }: PanelProps) {
  const id = useId();
  return (
    <section className={`panel ${className}`} aria-labelledby={title ? id : undefined}>
      {(title || description || actions) && (
        <div className="panel-header">
          {(title || description) && (
            <div>
              {title && <h2 id={id}>{title}</h2>}
              {description && <p className="quiet">{description}</p>}
            </div>
          )}
          {actions && <div className="row">{actions}</div>}
        </div>
      )}
      <div className="panel-body">{children}</div>
    </section>
  );
}

// Labelled values. Entries whose value is null, undefined or false are left out.
export function Facts({ items, figures }: { items: Record<string, ReactNode>; figures?: boolean }) {
  const shown = Object.entries(items).filter(([, value]) => value != null && value !== false);
  return (
    <dl className={figures ? 'figures' : 'facts'}>
      {shown.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

export function NotFound() {
  return (
    <Page title="Page not found">
      <Empty>
        This page does not exist, or your account may not see it.{' '}
        <Link to="~/">Go to the start page</Link>
      </Empty>
    </Page>
  );
}
