const INTERVAL_MS = 500;

/** A progress listener that reports whole percents: changes only, at most two a second, a first 100 at once. */
export function throttleUploadProgress(report: (percent: number) => void) {
  let last = -1;
  let reportedAt = 0;
  return ({ loaded, total }: { loaded: number; total: number }): void => {
    const percent = total ? Math.round((loaded / total) * 100) : 0;
    if (percent === last || (percent !== 100 && Date.now() - reportedAt < INTERVAL_MS)) return;
    last = percent;
    reportedAt = Date.now();
    report(percent);
  };
}
