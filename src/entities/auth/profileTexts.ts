import type { ProfileTexts } from "#entities/platform/profileRecord";

/** Every text of a profile, and nothing else of it; empty where it has none. */
export const allTexts = ({ name, about, image, site, language }: ProfileTexts): Required<ProfileTexts> => ({
  name: name ?? "",
  about: about ?? "",
  image: image ?? "",
  site: site ?? "",
  language: language ?? "",
});
