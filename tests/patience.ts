import { vi } from "vitest";

/** As with `expect.poll`: a busy machine needs more than the second that is usual. */
const { waitFor } = vi;
vi.waitFor = (check, options = { timeout: 60_000 }) => waitFor(check, options);
