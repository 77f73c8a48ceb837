export interface SearchUserRecord {
  address: string;
  name: string;
  image: string;
}

/** Names travel percent-encoded. One that is not valid so stays as it is: it must not hide the others. */
function decodeName(name = ""): string {
  try {
    return decodeURI(name);
  } catch {
    return name;
  }
}

/** Reads a node's answer to a user search. */
export function mapSearchUserRecords(answer: unknown): SearchUserRecord[] {
  if (!Array.isArray(answer)) return [];
  return answer
    .map((user: { address?: string; name?: string; i?: string; image?: string }) => ({
      address: user.address ?? "",
      name: decodeName(user.name),
      image: user.i || user.image || "",
    }))
    .filter((user) => user.address);
}
