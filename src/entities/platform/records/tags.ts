import { clearTagString } from "#entities/platform/lib/cleaning";
import { listField, type OnChange } from "./fields";
import { page } from "./page";

const MAX_TAGS = 15;
/** In addition to the site's preferred tags. */
const MAX_CATEGORIES = 2;

/** The older client's category service groups tags; elsewhere there are no categories. */
function hasTooManyCategories(tags: string[], language: string): boolean {
  const groups = page.app?.platform?.sdk?.categories?.fromTags(tags, language).categories ?? [];
  return groups.length > MAX_CATEGORIES + (page.project_config?.preferredtags?.length ?? 0);
}

/** `set` takes a list, or a tag to add. Tags are cleaned, and too many are refused. */
export function tagsField(language: () => string, onChange: OnChange) {
  return {
    ...listField<string>("tags", onChange),
    set(value?: string | string[] | null): boolean | undefined {
      if (value === null || value === "") return undefined;
      const isOne = typeof value === "string";
      const tags = isOne ? [...new Set([...this.v, clearTagString(value)])] : (value ?? []);
      if (tags.length > MAX_TAGS || hasTooManyCategories(tags, language())) return false;
      this.v = isOne ? tags : tags.map(clearTagString);
      onChange("tags", this.v);
      return true;
    },
    have(tag: string): boolean {
      return this.v.includes(tag);
    },
  };
}
