const REPORT_INTERVAL_MS = 500;

/** Returns a progress listener that reports whole percents, at most twice a second. The end is reported at once. */
export function throttleUploadProgress(report: (percent: number) => void) {
  let last = -1;
  let reportedAt = 0;
  return ({ loaded, total }: { loaded: number; total: number }): void => {
    const percent = total ? Math.round((loaded / total) * 100) : 0;
    if (percent === last || (percent !== 100 && Date.now() - reportedAt < REPORT_INTERVAL_MS)) return;
    last = percent;
    reportedAt = Date.now();
    report(percent);
  };
}
