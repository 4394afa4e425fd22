// A table that sorts by any column, draws one page of its rows, and remembers how it was left.

import { useState, type ReactNode } from "react";
import { count } from "./format";
import { Button, Checkbox } from "./form";

type Value = string | number | bigint | boolean;

export interface Column<Row> {
  label: string;
  /** What the column sorts by, and shows unless there is `show`. Without it, it does not sort. */
  value?: (row: Row) => Value;
  show?: (row: Row) => ReactNode;
  /** Aligned to the right; without `show` it is a count. */
  isNumber?: boolean;
}

interface Layout {
  /** The label of the column to sort by, with a minus in front for the other way round. */
  sort?: string | undefined;
  hidden?: string[];
}

const PAGE = 100;

// Tables with at least this many columns let people hide all but the first.
const MANY_COLUMNS = 7;

function useLayout(name?: string, sort?: string): [Layout, (layout: Layout) => void] {
  const key = `kelbrant.table.${name}`;
  const [layout, setLayout] = useState<Layout>(() => {
    try {
      return (name && JSON.parse(localStorage.getItem(key) ?? "null")) || { sort };
    } catch {
      return { sort };
    }
  });
  return [
    layout,
    (changed) => {
      if (name) localStorage.setItem(key, JSON.stringify(changed));
      setLayout(changed);
    },
  ];
}

function compare(a: Value, b: Value): number {
  if (typeof a === "string" && typeof b === "string") {
    return a.localeCompare(b, "en", { numeric: true });
  }
  return a < b ? -1 : a > b ? 1 : 0;
}

function shown(value: Value, isNumber = false): string {
  const isCount = typeof value === "number" || typeof value === "bigint";
  return isNumber && isCount ? count(value) : String(value);
}

export function Table<Row>(props: {
  /** Under which the layout is kept, such as "cluster.nodes"; without one it is not. */
  name?: string;
  /** What the table lists, for those who cannot see it. */
  label: string;
  rows: readonly Row[];
  columns: Column<Row>[];
  rowKey: (row: Row, index: number) => string | number;
  sort?: string;
  /** Shown in place of a table without rows. */
  empty?: ReactNode;
  /** Below the rows. */
  foot?: ReactNode;
}) {
  const [layout, setLayout] = useLayout(props.name, props.sort);
  const [chosenPage, setPage] = useState(0);
  if (props.rows.length === 0 && props.empty) return props.empty;

  const hidden = layout.hidden ?? [];
  const columns = props.columns.filter(({ label }) => !hidden.includes(label));
  const isDescending = layout.sort?.startsWith("-") ?? false;
  const sortLabel = layout.sort?.replace(/^-/, "");
  const value = props.columns.find(({ label }) => label === sortLabel)?.value;
  const rows = value
    ? props.rows.toSorted((a, b) => compare(value(a), value(b)) * (isDescending ? -1 : 1))
    : props.rows;
  const pages = Math.ceil(rows.length / PAGE);
  const page = Math.min(chosenPage, Math.max(0, pages - 1));
  const first = page * PAGE;

  const sortBy = ({ label, isNumber }: Column<Row>) => {
    const down = isNumber ?? false; // the largest figures first
    const isSame = label === sortLabel;
    setLayout({ ...layout, sort: (isSame ? !isDescending : down) ? `-${label}` : label });
  };

  const canHide = props.columns.length >= MANY_COLUMNS;
  const show = (label: string, isShown: boolean) => {
    const others = hidden.filter((other) => other !== label);
    setLayout({ ...layout, hidden: isShown ? others : [...others, label] });
  };

  return (
    <div className="table">
      <div className="table-scroll" tabIndex={0} role="region" aria-label={props.label}>
        <table>
          <thead>
            <tr>
              {columns.map((column) => {
                const isSorted = column.label === sortLabel;
                return (
                  <th
                    key={column.label}
                    scope="col"
                    className={column.isNumber ? "number" : undefined}
                    aria-sort={isSorted ? (isDescending ? "descending" : "ascending") : undefined}
                  >
                    {column.value ? (
                      <button type="button" onClick={() => sortBy(column)}>
                        {column.label}
                        {isSorted && <span aria-hidden>{isDescending ? " ↓" : " ↑"}</span>}
                      </button>
                    ) : (
                      column.label
                    )}
                  </th>
                );
              })}
            </tr>
          </thead>
          <tbody>
            {rows.slice(first, first + PAGE).map((row, index) => (
              <tr key={props.rowKey(row, first + index)}>
                {columns.map(({ label, isNumber, show, value }) => (
                  <td key={label} className={isNumber ? "number" : undefined}>
                    {show ? show(row) : shown(value?.(row) ?? "", isNumber)}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {(pages > 1 || canHide || props.foot) && (
        <div className="table-foot">
          {props.foot}
          {canHide && (
            <details className="column-choice">
              <summary>Columns</summary>
              {props.columns.slice(1).map(({ label }) => (
                <Checkbox
                  key={label}
                  label={label}
                  checked={!hidden.includes(label)}
                  onChange={(isShown) => show(label, isShown)}
                />
              ))}
            </details>
          )}
          {pages > 1 && (
            <span className="row">
              {count(first + 1)} to {count(Math.min(first + PAGE, rows.length))} of{" "}
              {count(rows.length)}
              <Button disabled={page === 0} onClick={() => setPage(page - 1)}>
                Previous
              </Button>
              <Button disabled={page === pages - 1} onClick={() => setPage(page + 1)}>
                Next
              </Button>
            </span>
          )}
        </div>
      )}
    </div>
  );
}
