// A bar for long work. Without `percent` it only shows that the work is running.
export function Progress({ label, percent }: { label: string; percent?: number }) {
  return (
    <div className="progress">
      <div className="row spread" role="status">
        <span>
          <span className="spinner" /> {label}
        </span>
        {percent !== undefined && <span className="quiet">{percent} %</span>}
      </div>
      <progress aria-label={label} max={100} value={percent ?? 0} />
    </div>
  );
}

// A figure in a table, with a small bar that shows its share of the maximum.
export function Gauge({ text, value, max }: { text: string; value: number; max: number }) {
  return (
    <span className="gauge">
      {text}
      <progress className="wide-only" aria-hidden="true" value={value} max={max} />
    </span>
  );
}
