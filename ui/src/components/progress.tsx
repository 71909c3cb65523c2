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
