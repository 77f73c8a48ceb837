import type { ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";

/**
 * When somebody writes in the moment in which the account joins, the server may tell its membership as it was before: the
 * room would turn into an invitation again. It stands among the joined ones all the same, so what contradicts that is left
 * out of an answer to /sync.
 */
export async function withoutFormerMembership(response: Response, ownId: string): Promise<Response> {
  const text = await response.text();
  if (!response.ok || !/"membership"\s*:\s*"(invite|leave)"/.test(text)) return new Response(text, response);
  const answer = JSON.parse(text) as ISyncResponse;
  for (const { state } of Object.values(answer.rooms?.join ?? {}))
    if (state)
      state.events = state.events.filter(
        ({ type, state_key: id, content }) =>
          type !== "m.room.member" || id !== ownId || (content as { membership?: string }).membership === "join",
      );
  return Response.json(answer);
}
