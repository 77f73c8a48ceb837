import { expect, test, vi } from "vitest";
import { Parameter, pstranslit, type ParameterOptions } from "../index";

test.each<[string, ParameterOptions, unknown[], unknown]>([
  ["an empty number is 0", { type: "NUMBER", value: 5 }, [""], 0],
  ["an invalid amount becomes null", { type: "cash" }, ["abc"], null],
  ["one bound of a range is set", { type: "numberrange" }, ["12", 0], [12, ""]],
  ["an invalid bound of a range is cleared", { type: "cashrange", value: [1, 2] }, ["abc", 1], [1, ""]],
  ["a choice is selected", { type: "valuesmulti", value: ["a"] }, ["b"], ["a", "b"]],
  ["a selected choice is deselected", { type: "valuesmulti", value: ["a", "b"] }, ["a"], ["b"]],
  [
    "the opening hour of a day is set",
    { type: "hours" },
    ["09:00", "mo", "start"],
    { mo: { start: "09:00", end: null } },
  ],
  ["a picture is added", { type: "image", value: ["a"] }, ["b"], ["a", "b"]],
  ["the value stays the same if only the operator changes", { type: "string", value: "a" }, ["___nochange"], "a"],
])("%s", (_, options, values, expected) => {
  const [_onChange, onChange] = [vi.fn(), vi.fn()];
  const parameter = new Parameter({ ...options, _onChange, onChange });
  parameter.set(...values);
  expect(parameter.value).toEqual(expected);
  for (const callback of [_onChange, onChange]) expect(callback).toHaveBeenCalledExactlyOnceWith(expected, parameter);
});

test("a reset restores the default value, even if the value was changed in place", () => {
  const parameter = new Parameter({ type: "valuesmulti", defaultValue: ["a"] });
  parameter.set("b");
  expect([parameter.value, parameter.default()]).toEqual([["a", "b"], ["a"]]);
  parameter.set();
  parameter.set("c");
  parameter.set();
  expect(parameter.value).toEqual(["a"]);
});

test("a default value may contain functions", () => {
  const act = () => {};
  expect(new Parameter({ type: "valuesmulti", defaultValue: [{ act }] }).value).toEqual([{ act }]);
});

test("render returns one bound of a range, even if it is 0", () => {
  expect(new Parameter({ type: "numberrange", value: [0, 5] }).render(false, 0)).toBe(0);
});

test("changing a location keeps its other fields until a reset", () => {
  const place = new Parameter({ type: "location" });
  place.set({ using: false, place: "Oslo" });
  expect(place.value).toMatchObject({ using: false, place: "Oslo", zip: "10003" });
  place.set(null);
  expect(place.value).toEqual(place.default());
});

test.each<[ParameterOptions, unknown, boolean | string]>([
  [{ type: "number", require: true }, "0", false],
  [{ type: "number" }, "0", true],
  [{ type: "number", patterns: [/^13$/] }, "12.5", true],
  [{ type: "number" }, "abc", false],
  [{ type: "values", autoSearch: true, possibleValues: ["ru", "en"] }, "Ru", "RU"],
  [{ type: "values", autoSearch: true, possibleValues: ["ru", "en"] }, "de", false],
  [{ type: "string", require: true, format: { Length: 3 } }, "abcd", false],
  [{ type: "string" }, "ёж", false],
  [{ type: "nickname" }, "anna_1", true],
  [{ type: "email" }, "a@b", false],
  [{ type: "email" }, "a@b.org", true],
  [{ type: "numberrange" }, [1, -2.5], true],
  [{ type: "numberrange", require: true }, ["", ""], false],
  [{ type: "text", require: true }, "", false],
])("isValid of %o for %o is %s", (options, value, expected) =>
  expect(new Parameter(options).isValid(value)).toBe(expected),
);

test("removeImage removes a picture from the list", () => {
  const [onChange, clbk] = [vi.fn(), vi.fn()];
  const parameter = new Parameter({ type: "image", value: ["a", "b"], onChange });
  parameter.removeImage({ value: "a", clbk });
  expect([parameter.value, onChange.mock.calls.length, clbk.mock.calls]).toEqual([["b"], 1, [[{}]]]);
});

test("mask returns options for the page's input mask plugin", () => {
  const { mask } = new Parameter({ type: "string", require: true, format: { Length: 20 } });
  expect(mask(true)).toBe(
    "'rightAlign':false,'autoUnmask':true,'showMaskOnHover':false,'showMaskOnFocus':false,'clearMaskOnLostFocus':true,'regex':'[а-яА-Яa-zA-Z0-9 ,-.&]{1,20}'",
  );
});

test("nicknames are converted to Latin letters", () => expect(pstranslit("Щука 1x Объём")).toBe("Schuka 1x Obem"));

test("a selected group stands for all its choices", () => {
  const values = [
    { id: "a", name: "Apple" },
    { id: "b", name: "Pear" },
  ];
  const possibleValues = [{ id: "g", name: "Fruit", values }];
  const parameter = new Parameter({ type: "valuesmultitree", possibleValues, value: ["g", "constructor"] });
  expect(parameter.convertValues("names")).toEqual(["Fruit"]);
  expect(parameter.convertValuesToAll()).toEqual(["a", "b"]);
  expect(parameter.convertValuesToAll("id", true)).toEqual(["g", "a", "b"]);
  expect(parameter.parentselected(parameter.treemap.a)).toBe(possibleValues[0]);
  expect(Object.keys(parameter.searchValues("EA"))).toEqual(["b"]);
});
