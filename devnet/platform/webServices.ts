/** One address for the services of others that the messenger uses: pictures, and the repository of its source code. */
import { openServer } from "../localServer.ts";
import type { Disturbances } from "./disturbances.ts";
import { allowAnyOrigin, readText, sendJson } from "./http.ts";
import { formatOf } from "./imageHost.ts";
import { answerPictures } from "./pictureServices.ts";
import { answerRepository, Refusal, type RepositoryState } from "./repository.ts";

export async function openWebServices(disturbances: Disturbances, port?: number, state?: RepositoryState) {
  const repository: RepositoryState = state ?? { issues: [], files: {} };
  const server = await openServer(port, async (request, response) => {
    const { origin, pathname, searchParams: query } = new URL(request.url!, `http://${request.headers.host}`);
    const path = pathname.slice(1);
    if (allowAnyOrigin(request, response) || (await disturbances.meet(path, response))) return;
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
