/** The data that the older client passes to sharing services. */
export interface ShareCard {
  image?: string;
  images?: string[];
  files?: string[];
  title: string;
  html: { body: string; preview: string };
  text: { body: string; preview: string; title?: string };
}

export interface SocialApp {
  platform?: { api?: { name(address: string): string | undefined } };
  hsdk?: { userInfo: { getShortForm(address: string): { image?: string } | undefined } };
  /** The older client's translations. */
  localization?: { e(key: string): string };
}

export const nameOf = (app: SocialApp, address: string): string => app.platform?.api?.name(address) ?? address;
