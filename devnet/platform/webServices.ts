/** One server for the third-party services that the messenger uses: GIF search, emoji pictures, bug reports and releases. */
import { openServer } from "../localServer.ts";
import type { Faults } from "./faults.ts";
import { allowAnyOrigin, readText, sendJson } from "./http.ts";
import { formatOf } from "./imageHost.ts";
import { answerPictures } from "./pictureServices.ts";
import { answerRepository, Refusal, type RepositoryState } from "./repository.ts";

export async function openWebServices(faults: Faults, port?: number, state?: RepositoryState) {
  const repository: RepositoryState = state ?? { issues: [], files: {} };
  const server = await openServer(port, async (request, response) => {
    const { origin, pathname, searchParams: query } = new URL(request.url!, `http://${request.headers.host}`);
    const path = pathname.slice(1);
    if (allowAnyOrigin(request, response) || (await faults.apply(path, response))) return;
    try {
      const call = { method: request.method!, path, query, headers: request.headers, address: origin };
      const answer = answerPictures(call) ?? answerRepository(repository, { ...call, body: await readText(request) });
      if (answer instanceof Buffer) response.setHeader("content-type", formatOf(answer) ?? "text/plain").end(answer);
      else sendJson(response, request.method === "POST" || request.method === "PUT" ? 201 : 200, answer);
    } catch (error) {
      sendJson(response, error instanceof Refusal ? error.status : 500, { message: (error as Error).message });
    }
  });
  return Object.assign(server, { repository });
}
