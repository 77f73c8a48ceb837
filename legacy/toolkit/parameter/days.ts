import { dateToStrSmall, strToDateArr } from "../../lib/dates";

/** Days as they are stored, "20240131", and as the browser's date fields write them. */
export const storedDay = (shown: string): string => shown.replaceAll("-", "");
export const shownDay = (day?: string | Date): string =>
  day ? strToDateArr(typeof day === "string" ? day : dateToStrSmall(day)).join("-") : "";
