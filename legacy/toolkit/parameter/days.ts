import { dateToStrSmall, strToDateArr } from "../../lib/dates";

/** Converts between stored days, such as "20240131", and the values of date inputs. */
export const toStoredDay = (inputValue: string): string => inputValue.replaceAll("-", "");
export const toInputDay = (day?: string | Date): string =>
  day ? strToDateArr(typeof day === "string" ? day : dateToStrSmall(day)).join("-") : "";
