import type { Parameter } from "../../toolkit/index";
import type { Platform } from "../platform";
import { isAddress } from "../sdk/social/users/names";

/** Makes a form field load the profile of the address that is entered. */
export const createAddressField =
  ({ sdk }: Platform) =>
  (parameter: Parameter): Parameter => {
    parameter.onChange = (value) => {
      if (typeof value === "string" && isAddress(value)) void sdk.users.get(value);
    };
    return parameter;
  };
