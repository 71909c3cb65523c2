import type { Key, ReactNode } from 'react';

import { Icon } from './icon';
import { Empty } from './states';

export interface Column<Row> {
  header: string;
  cell: (row: Row, index: number) => ReactNode;
  // "main": takes the spare width, and a line of its own in a stacked table. "number": right-aligned.
  // "detail": muted text. "actions": buttons at the end, with a header for screen readers only.
  kind?: 'main' | 'detail' | 'number' | 'actions';
  wideOnly?: boolean; // left out on a phone
  sortKey?: string;
  hidden?: boolean;
}

export interface Sorting {
  key: string;
  order: 'asc' | 'desc';
  onSort: (key: string) => void;
}

interface TableProps<Row> {
  label: string;
  columns: Column<Row>[];
  rows: Row[];
  rowKey: (row: Row, index: number) => Key;
  empty: ReactNode;
  sorting?: Sorting;
  stacked?: boolean; // on a phone, the cells of a row wrap instead of forming columns
}

function cellClass<Row>({ kind, wideOnly }: Column<Row>) {
  return [kind && `cell-${kind}`, wideOnly && 'wide-only'].filter(Boolean).join(' ') || undefined;
}

export function Table<Row>({
  label,
  columns,
  rows,
  rowKey,
  empty,
  sorting,
  stacked,
}: TableProps<Row>) {
  if (rows.length === 0) return <Empty>{empty}</Empty>;
  const shown = columns.filter((column) => !column.hidden);
  return (
    <div className={stacked ? 'table stacked' : 'table'}>
      <table aria-label={label}>
        <thead>
          <tr>
            {shown.map((column) => (
              <HeaderCell key={column.header} column={column} sorting={sorting} />
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr key={rowKey(row, index)}>
              {shown.map((column) => (
                <td key={column.header} className={cellClass(column)} data-label={column.header}>
                  {column.cell(row, index)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function HeaderCell<Row>({ column, sorting }: { column: Column<Row>; sorting?: Sorting }) {
  const { header, kind, sortKey } = column;
  const order = sorting && sorting.key === sortKey ? sorting.order : undefined;
  return (
    <th
      scope="col"
      className={cellClass(column)}
      aria-sort={order && (order === 'asc' ? 'ascending' : 'descending')}
    >
      {sorting && sortKey ? (
        <button type="button" onClick={() => sorting.onSort(sortKey)}>
          {header}
          {order && <Icon name={order === 'asc' ? 'up' : 'down'} />}
        </button>
      ) : (
        <span className={kind === 'actions' ? 'visually-hidden' : undefined}>{header}</span>
      )}
    </th>
  );
}
