/** Encodes links the way pages for search engines contain them. */
export const encodeSeoLinks = (link: string): string => link.replaceAll("=", ";equal;").replaceAll("?", ";ques;");
export const decodeSeoLinks = (link: string): string => link.replaceAll(";equal;", "=").replaceAll(";ques;", "?");
