/** User input in form fields: the displayed text always matches the stored value. */
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { Parameter, ParametersLive, type ParameterOptions } from "../../index";

const ATTACK = `"><img src=x onerror="window.attacked=true"></textarea><script>attacked=true</script>`;
const form = document.createElement("form");

beforeEach(() => document.body.replaceChildren(form));

function show(options: ParameterOptions): Parameter {
  const parameter = new Parameter({ id: "field", ...options });
  form.innerHTML = `<p>Caption</p>${parameter.input({ init: true })}`;
  ParametersLive([null, parameter], form);
  return parameter;
}
const find = <T extends HTMLElement = HTMLInputElement>(selector = "[pid]") => form.querySelector<T>(selector)!;
async function type(text: string, selector?: string): Promise<void> {
  await userEvent.clear(find(selector));
  await userEvent.type(find(selector), text);
  await userEvent.tab();
}

test.each<[string, ParameterOptions, string, string, unknown]>([
  ["a number is limited to the maximum", { type: "number", format: { max: 3 } }, "05", "3", 3],
  ["a number is rounded to its decimals", { type: "number", format: { Precision: 2 } }, "1.239", "1.24", 1.24],
  ["a nickname is transliterated", { type: "nickname" }, "Иван!", "Ivan", "Ivan"],
  [
    "a text loses forbidden and excess characters",
    { type: "string", format: { Length: 4 } },
    "a<b>cde",
    "abcd",
    "abcd",
  ],
  ["a phone number is formatted", { type: "phone" }, "1234567890", "(123) 456-7890", "(123) 456-7890"],
  ["a text may have several lines", { type: "text", value: "\n\nold" }, "a{Enter}b", "a\nb", "a\nb"],
])("%s", async (_, options, typed, shown, held) => {
  const parameter = show(options);
  expect(find().value).toBe(String(parameter.value));
  await type(typed);
  expect([find().value, parameter.value]).toEqual([shown, held]);
  expect(find().className).not.toContain("error");
});

test("the bounds of a number range are rounded, and an amount is also shown in coins", async () => {
  const range = show({ type: "numberrange", format: { Precision: 1 } });
  await type("1,000.55", "[index='0']");
  await type("-", "[index='1']");
  expect(range.value).toEqual([1000.5, ""]);
  expect([...form.querySelectorAll("input")].map(({ value }) => value)).toEqual(["1000.5", ""]);
  await type("0,5x", "[index='1']");
  expect(range.value).toEqual([1000.5, 0.5]);

  const toBTC = vi.fn((amount) => `${amount} <b>coins</b>`);
  const cash = show({ type: "cash", currency: "USD", app: { store: { cash: { toBTC } } } as any });
  await type("abc", "input");
  expect(cash.value).toBeNull();
  expect(find("[pid]").className).toContain("error");
  await type("12,5", "input");
  expect(cash.value).toBe(12.5);
  expect(find(".convertValue").textContent).toBe("12.5 <b>coins</b>");
});

test("dates and colours use the browser's inputs", async () => {
  const date = show({ type: "date", value: "20240131", options: { min: "20240110", max: new Date(2024, 1, 5) } });
  expect([find().value, find().min, find().max]).toEqual(["2024-01-31", "2024-01-10", "2024-02-05"]);
  await userEvent.fill(find(), "2024-02-01");
  await userEvent.tab();
  expect(date.value).toBe("20240201");
  await userEvent.fill(find(), "");
  expect(date.value).toBe("");

  const dates = show({ type: "daterange", options: { min: "20240101" } });
  const [from, to] = form.querySelectorAll("input");
  await userEvent.fill(from, "2024-03-01");
  expect([dates.value, to.min]).toEqual([["20240301", ""], "2024-03-01"]);
  await userEvent.fill(from, "");
  expect([dates.value, to.min]).toEqual([["", ""], "2024-01-01"]);

  const color = show({ type: "color", value: "red" });
  expect(find().value).toBe("#ff0000");
  await userEvent.fill(find(), "#00ff00");
  expect(color.value).toBe("#00ff00");
});

test("texts of other users are escaped", async () => {
  const texts = { name: ATTACK, placeholder: ATTACK, possibleValuesLabels: [ATTACK, ATTACK] };
  const tree = [{ id: "a", name: ATTACK, active: true, values: [{ id: "b", name: ATTACK }] }];
  for (const type of "text string password label button number file_select boolean color phone email".split(" "))
    show({ ...texts, type, value: ATTACK, text: ATTACK });
  for (const type of ["values", "valuescustom"]) show({ ...texts, type, value: ATTACK, possibleValues: [ATTACK, 2] });
  for (const type of ["valuesmulti", "valuesmultibig"])
    show({ ...texts, type, value: [ATTACK, 2], possibleValues: [ATTACK, 2] });
  show({ ...texts, type: "valuesmultitree", value: ["b"], possibleValues: tree });
  show({ type: "text", value: ATTACK });
  expect(find().value).toBe(ATTACK);
  await new Promise((done) => setTimeout(done, 50));
  expect(globalThis).not.toHaveProperty("attacked");
});

test("rich text keeps its formatting and runs no scripts", async () => {
  const parameter = show({ type: "html", value: `<b>old</b><img src=x onerror="window.attacked=true">` });
  const editor = () => find(".content");
  expect(editor().querySelector("b")!.textContent).toBe("old");
  await userEvent.click(editor());
  await userEvent.keyboard("{Control>}a{/Control}1 < 2");
  await userEvent.keyboard("{Control>}a{/Control}");
  await page.getByRole("button", { name: "Italic" }).click();
  await page.getByRole("button", { name: "Link" }).click();
  await userEvent.keyboard("https://site.org");
  document.querySelector<HTMLElement>(".dialog .btn1")!.click();
  await expect.poll(() => editor().querySelector("a")?.textContent).toBe("1 < 2");
  editor().insertAdjacentHTML("beforeend", `<a href="javascript:attacked=1" style="position:fixed">x</a>`);
  editor().blur();
  expect(parameter.value).toContain(`href="https://site.org"`);
  expect(parameter.value).toContain("1 &lt; 2");
  expect(parameter.value).not.toMatch(/javascript|style/);
  expect(editor().innerHTML).not.toMatch(/javascript|style/);
  expect(globalThis).not.toHaveProperty("attacked");
});

const LANGUAGES = { possibleValues: ["ru", "en", 3], possibleValuesLabels: ["Russian", "English"] };
const opened = () => find(".opened");
const entry = (name: string) => page.getByRole("button", { name, exact: true });
const field = () => find("[elementsid=vs_input]");

test("one entry of a list can be chosen, or typed", async () => {
  const values = show({ type: "values", ...LANGUAGES, value: "ru" });
  expect(field().value).toBe("Russian");
  find(".vc_textInput").click();
  await entry("3").click();
  expect([values.value, field().value, opened()]).toEqual([3, "3", null]);
  find(".vc_textInput").click();
  document.body.click();
  expect(opened()).toBeNull();

  const custom = show({ type: "valuescustom", ...LANGUAGES });
  await type("English", "[elementsid=vs_input]");
  expect(custom.value).toBe("en");
  await type("Klingon", "[elementsid=vs_input]");
  expect([custom.value, field().value]).toEqual(["Klingon", "Klingon"]);
});

test("a choice can be searched, and an unknown text is replaced", async () => {
  const values = show({ type: "values", ...LANGUAGES, autoSearch: true, require: true, defaultValue: "en" });
  find(".vc_iconWrapper").click();
  await expect.poll(() => [field().value, document.activeElement]).toEqual(["", field()]);
  await userEvent.keyboard("x{Backspace}{Enter}");
  expect([values.value, field().value, opened()]).toEqual(["en", "English", null]);
  find(".vc_iconWrapper").click();
  await expect.poll(() => field().value).toBe("");
  await userEvent.keyboard("russ");
  expect([...form.querySelectorAll(".vc_value:not(.hidden)")].map(({ textContent }) => textContent)).toEqual([
    "Russian",
  ]);
  await userEvent.keyboard("{Enter}");
  expect([values.value, field().value]).toEqual(["RU", "RU"]);
  await type("xx", "[elementsid=vs_input]");
  await expect.poll(() => [values.value, field().value]).toEqual(["EN", "EN"]);

  values.require = false;
  await type("xx", "[elementsid=vs_input]");
  await expect.poll(() => [values.value, field().value]).toEqual(["EN", "EN"]);
});

test("several choices can be selected, and removed again", async () => {
  const big = show({ type: "valuesmultibig", ...LANGUAGES });
  for (const name of ["Russian", "3"]) {
    find(".vc_iconWrapper").click();
    await entry(name).click();
  }
  const chosen = () => [...form.querySelectorAll(".vc_selected_value")].map(({ textContent }) => textContent);
  expect([big.value, chosen()]).toEqual([
    ["ru", 3],
    ["Russian", "3"],
  ]);
  find("[value='3'] .vc_selected_value_icon").click();
  expect([big.value, chosen()]).toEqual([["ru"], ["Russian"]]);
  expect(form.textContent).toContain("Caption");

  const possibleValues = [1, 2, 3, 4, 5, 6, 7];
  const multi = show({ type: "valuesmulti", possibleValues, value: [1, 7] });
  expect(form.querySelectorAll(".vm_hidden .vm_value")).toHaveLength(2);
  await page.getByRole("checkbox", { name: "1" }).click();
  await page.getByRole("checkbox", { name: "2" }).click();
  expect(multi.value).toEqual([7, 2]);
});

test("a searched choice is added only once to multiple choices", async () => {
  const onChange = vi.fn();
  const big = show({ type: "valuesmultibig", possibleValues: ["RU", 3], autoSearch: true, onChange });
  find(".vc_iconWrapper").click();
  await expect.poll(() => document.activeElement).toBe(field());
  await userEvent.keyboard("ru{Enter}");
  expect([big.value, onChange.mock.calls.length]).toEqual([["RU"], 1]);
});

test("selecting all choices of a group selects the group", async () => {
  const leaf = (id: string) => ({ id, name: `Leaf ${id}` });
  const inner = { id: "g", name: "Inner", values: [leaf("a"), leaf("b")] };
  const possibleValues = [{ id: "r", name: "Root", values: [inner, leaf("c")] }, leaf("d")];
  const tree = show({ type: "valuesmultitree", possibleValues, value: ["a"], autoSearch: true });
  const box = (name: string) => page.getByRole("checkbox", { name });
  await box("Leaf b").click();
  expect(tree.value).toEqual(["g"]);
  await box("Leaf c").click();
  expect(tree.value).toEqual(["r"]);
  await expect.element(box("Leaf a")).toBeChecked();
  await box("Leaf a").click();
  expect(tree.value.toSorted()).toEqual(["b", "c"]);
  await expect.element(box("Leaf b")).toBeChecked();

  await userEvent.type(find(".autoSearch"), "Leaf d");
  expect(form.querySelectorAll(".vmt_value")).toHaveLength(1);
  await userEvent.clear(find(".autoSearch"));
  await userEvent.keyboard("d{Enter}");
  expect(tree.value).toContain("d");
  await page.getByRole("button", { name: "Root" }).click();
  await expect.element(box("Leaf c")).toBeChecked();
});

test("a location can be entered with a radius, and switched off", async () => {
  const location = show({ type: "location" });
  await type("Oslo", ".place input");
  await userEvent.selectOptions(find<HTMLSelectElement>("select"), "50 mi");
  find(".locationInputUse input").click();
  expect(location.value).toMatchObject({ place: "Oslo", radius: 50_000, using: false, country: "US" });
  expect(find(".place input").disabled).toBe(true);
  form.innerHTML = location.input();
  expect([find(".place input").value, find("select").value]).toEqual(["Oslo", "50000"]);
});

test("the right arrow key accepts a suggested completion", async () => {
  const autoSearch = vi.fn((_text, _parameter, done) => done("Berlin <i>"));
  const string = show({ type: "string", autoSearch });
  await userEvent.type(find(), "ber");
  expect(find(".placeholderghost").textContent).toBe("berlin <i>");
  await userEvent.keyboard("{ArrowRight}");
  expect([string.value, find().value]).toEqual(["Berlin <i>", "Berlin <i>"]);
});

test("pictures are uploaded and previewed", async () => {
  const post = vi.spyOn(globalThis, "fetch");
  post.mockImplementation(async () => Response.json({ root: { Result: "Success", file: { path: "new" } } }));
  const pictures = show({
    type: "image",
    value: ["old"],
    upload: { server: "/upload" },
    uploadTemplate: ({ id }) =>
      `<div pid="${id}"><div class="addImage"></div><div class="imagesContainer"><i class="imageContainer">old</i></div></div>`,
    previewTemplate: ({ src = "wait", processId }: any) => `<i processId="${processId}">${src}</i>`,
    previewPath: "file.path",
  });
  await userEvent.upload(find("[type=file]"), new File(["text"], "a.txt"));
  await expect.poll(() => pictures.value).toEqual(["old", "new"]);
  expect([...form.querySelectorAll("i")].map(({ textContent }) => textContent)).toEqual(["old", "new"]);
  post.mockRestore();
});

test("a category is chosen in a dialog of the application, and opening hours in the page's own fields", async () => {
  const load = vi.fn(({ essenseData }) => essenseData.onSelectCategory({ path: "1.2" }));
  const known = (path: string) => ({ path, canCreateItem: () => true, htmlpath: () => `<b>${path}</b>` });
  const app: any = {
    nav: { api: { load } },
    store: { categories: { find: (path: string) => (path === "0" ? undefined : known(path)) } },
  };
  const category = show({ type: "category", app });
  await page.getByText("Select Category").click();
  expect([category.value, find("b").textContent]).toEqual(["1.2", "1.2"]);

  const hours = new Parameter({ type: "hours", id: "hours" });
  form.innerHTML = `<div pid="hours"><div class="dayrow" day="mo"><div class="trange" index="start"><select><option>false<option>09:00</select></div></div></div>`;
  ParametersLive([hours], form);
  await userEvent.selectOptions(find<HTMLSelectElement>("select"), "09:00");
  expect(hours.value).toEqual({ mo: { start: "09:00", end: null } });
});
