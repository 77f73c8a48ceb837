/** Rules for names of accounts, and how forbidden names are masked. */
import type { Platform } from "../../../platform";

interface Named {
  name?: string;
  address?: string;
}

/** Only the platform's own accounts may use these words. */
const PLATFORM_WORDS = ["halvora", "merelin"];

const lettersOf = (name: string) => name.toLowerCase().replace(/[^a-z]/g, "");

export class NameRules {
  protected readonly platform: Platform;

  constructor(platform: Platform) {
    this.platform = platform;
  }

  isNotAllowedName = (profile?: Named & { data?: Named }): boolean => {
    const { name, address } = profile?.data ?? profile ?? {};
    if (!name) return false;
    const letters = lettersOf(name);
    const { bwdictionary, whiteList } = this.platform;
    if (bwdictionary.some((word) => letters.includes(word))) return true;
    if (!address || whiteList.includes(address)) return false;
    return PLATFORM_WORDS.some((word) => letters.includes(word));
  };

  isNotAllowedNameStr = (name: string): boolean => this.isNotAllowedName({ name });

  maskNotAllowedName = (name = ""): string =>
    name.length > 1 && this.isNotAllowedNameStr(name)
      ? name[0] + name.slice(1, -1).replace(/[a-z]/gi, "*") + name.at(-1)
      : name;
}
