/** Initials and a colour for people and rooms without a picture. */
export const AVATAR_COLORS = ["#E17076", "#FAA774", "#A695E7", "#7BC862", "#6EC9CB", "#65AADD", "#EE7AAE"];

/** Index of the colour that belongs to a name, also among the tokens `--name-N`. */
export function avatarColorIndex(name: string): number {
  let hash = 0;
  for (const unit of (name || "?").split("")) hash = (Math.imul(hash, 31) + unit.charCodeAt(0)) | 0;
  return Math.abs(hash) % AVATAR_COLORS.length;
}

export function initialsOf(name: string): string {
  const letters = name.split(" ").flatMap((word) => /[\p{L}\p{N}\p{Extended_Pictographic}]/u.exec(word) ?? []);
  return letters.slice(0, 2).join("").toUpperCase() || "?";
}
