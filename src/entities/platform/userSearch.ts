export interface SearchUserRecord {
  address: string;
  name: string;
  image: string;
}

/** Reads a node's answer to a user search. Throws for a name that is not valid percent-encoding. */
export function mapSearchUserRecords(answer: unknown): SearchUserRecord[] {
  if (!Array.isArray(answer)) return [];
  return answer
    .map((user: { address?: string; name?: string; i?: string; image?: string }) => ({
      address: user.address ?? "",
      name: decodeURI(user.name ?? ""),
      image: user.i || user.image || "",
    }))
    .filter((user) => user.address);
}
