import { vi } from "vitest";

/** The same timeout as for `expect.poll`: the default of one second is too short on a busy machine. */
const { waitFor } = vi;
vi.waitFor = (check, options = { timeout: 60_000 }) => waitFor(check, options);
