// The work as a function that never runs it twice at once. Calls during a run, and for a moment
// after it, lead to one more run together.
export function runAlone(work: () => Promise<void>, moment = 250): () => void {
  let running = false;
  let again = false;
  return async () => {
    again = true;
    if (running) return;
    running = true;
    while (again) {
      again = false;
      await work();
      await new Promise((resolve) => setTimeout(resolve, moment));
    }
    running = false;
  };
}
