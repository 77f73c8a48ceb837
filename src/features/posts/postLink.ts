import { POST_LINK_HOSTS } from "#entities/chat/messages/index";

/** Link for messages. All clients of the platform replace it by the post. */
export const postLink = (txid: string): string => `merelin://post?s=${txid}`;

/** Link for browsers, which don't know the platform's own scheme. */
export const postPage = (txid: string): string => `https://${POST_LINK_HOSTS[0]}/post?s=${txid}`;
