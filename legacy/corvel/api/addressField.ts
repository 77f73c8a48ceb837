import type { Parameter } from "../../toolkit/index";
import type { Platform } from "../platform";
import { isAddress } from "../sdk/social/users/names";

/** Loads the profile of whoever is named in the field. */
export const addressField =
  ({ sdk }: Platform) =>
  (parameter: Parameter): Parameter => {
    parameter.onChange = (value) => {
      if (typeof value === "string" && isAddress(value)) void sdk.users.get(value);
    };
    return parameter;
  };
