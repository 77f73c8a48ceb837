import { serverUrl, settings } from "#shared/config/settings";

/** Brings a new user here; the platform then knows who has invited them. */
export const invitationLink = (address: string) =>
  `${serverUrl(settings.appSite)}/invite/?ref=${encodeURIComponent(address)}`;

/** Sites and the mail program, with text and link filled in. */
export function shareTargets(plainLink: string, plainText: string): { label: string; url: string }[] {
  const [link, text] = [plainLink, plainText].map(encodeURIComponent);
  const { telegram, whatsapp, x, facebook } = settings.shareSites;
  return [
    { label: "Telegram", url: `${serverUrl(telegram)}/share/url?url=${link}&text=${text}` },
    { label: "WhatsApp", url: `${serverUrl(whatsapp)}/?text=${text}%20${link}` },
    { label: "X", url: `${serverUrl(x)}/intent/tweet?text=${text}&url=${link}` },
    { label: "Facebook", url: `${serverUrl(facebook)}/sharer/sharer.php?u=${link}` },
    { label: "Email", url: `mailto:?subject=${text}&body=${text}%20${link}` },
  ];
}
