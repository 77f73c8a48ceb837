import { serverUrl, settings } from "#shared/config/settings";

/** Link for inviting new users. It contains the address of the user who invites. */
export const invitationLink = (address: string) =>
  `${serverUrl(settings.appSite)}/invite/?ref=${encodeURIComponent(address)}`;

/** Links for sharing on other sites and by e-mail. */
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
