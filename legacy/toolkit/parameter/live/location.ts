/** Handles the choice of a location and a radius. Without the page's map plugin, both are simple inputs. */
import { listen } from "../../selection";
import type { Location } from "../types";
import type { Field } from "./field";

interface Picked {
  location: { addressComponents: { country: string; postalCode: string }; formattedAddress: string };
}
interface Picker {
  locationpicker?(options: object): void;
  locationpicker?(question: "map"): Picked;
}
const page = globalThis as { jQuery?: (element: Element) => Picker };

/** The minimum radius in metres for each zoom level. */
const ZOOMS = [
  [500_000, 4],
  [250_001, 5],
  [100_001, 6],
  [50_001, 7],
  [20_001, 8],
  [10_001, 9],
  [5001, 10],
];

export function bindLocation({ parameter, block: [block] }: Field): void {
  const use = block.querySelector<HTMLInputElement>(".locationInputUse input")!;
  const place = block.querySelector<HTMLInputElement>(".place input")!;
  const radius = block.querySelector<HTMLSelectElement>(".radius select")!;
  const map = block.querySelector(".map")!;
  const set = (change: Partial<Location>) => parameter.set(change);

  listen(use, "change", () => {
    const using = use.checked;
    block.classList.toggle("notused", !using);
    place.disabled = !using;
    radius.disabled = !using;
    set({ using });
  });

  const picker = page.jQuery?.(map);
  if (!picker?.locationpicker) {
    listen(place, "change", () => set({ place: place.value }));
    listen(radius, "change", () => set({ radius: Number(radius.value) }));
    return;
  }
  const { latitude, longitude, radius: metres } = parameter.value as Location;
  const zoom = ZOOMS.find(([minRadius]) => metres >= minRadius)?.[1];
  Object.assign(parameter.options, {
    inputBinding: {
      ...(parameter.options.inputBinding as object),
      locationNameInput: page.jQuery!(place),
      radiusInput: page.jQuery!(radius),
    },
    location: { latitude, longitude },
    enableAutocomplete: true,
    autocompleteOptions: { types: ["(regions)"], componentRestrictions: { country: "us" } },
    enableAutocompleteBlur: true,
    radius: metres,
    ...(zoom && { zoom }),
    onchanged(current: Pick<Location, "latitude" | "longitude">, chosen: number) {
      const { addressComponents, formattedAddress } = picker.locationpicker!("map").location;
      const { country, postalCode: zip } = addressComponents;
      set({ ...current, radius: Number(chosen), country, zip, place: formattedAddress });
    },
  });
  picker.locationpicker(parameter.options);
}
