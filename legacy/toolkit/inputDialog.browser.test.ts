import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { inputDialogNew } from "./index";

const success = vi.fn();
beforeEach(() => {
  success.mockReset();
  document.body.replaceChildren();
});
const at = (index: number) => document.querySelector<HTMLInputElement>(`.v [index="${index}"]`)!;
const accept = () => document.querySelector<HTMLElement>(".btn1")!.click();
const isOpen = () => Boolean(document.querySelector(".dialog"));

test("the result contains amounts as they are displayed", async () => {
  const euro = { precision: 2, decimal: ",", thousands: ".", suffix: " m2" };
  const values = [
    { dollars: true, defValue: 5 },
    { dollars: true, defValue: 1000 },
    { percent: true, defValue: 12.345, convertIn: (text: string) => `about ${text} of 100` },
    { dollars: true, slider: { min: 10, max: 50 }, defValue: 20 },
    { dollars: true, allowNull: true, defValue: 0 },
  ];
  inputDialogNew({ values, mmoneyparam: euro, percentparam: { precision: 1 }, success });
  expect(values.map((_, i) => at(i).value)).toEqual(["5,00 m2", "1.000,00 m2", "about 12.3 of 100", "20,00 m2", ""]);
  await userEvent.fill(at(0), "1.234,5");
  await userEvent.tab();
  expect(at(0).value).toBe("1.234,50 m2");
  await userEvent.fill(at(3), "99");
  await userEvent.tab();
  const slider = document.querySelector<HTMLInputElement>(".slider")!;
  expect([at(3).value, slider.value]).toEqual(["50,00 m2", "50"]);
  await userEvent.fill(slider, "30.5");
  expect(at(3).value).toBe("30,50 m2");
  accept();
  expect(success).toHaveBeenCalledExactlyOnceWith([1234.5, 1000, 12.3, 30.5, 0]);
  expect(isOpen()).toBe(false);
});

test("all kinds of fields are returned, by id or index", async () => {
  success.mockReturnValueOnce(false);
  const onchange = vi.fn();
  const values = [
    { label: "Name", id: "name" },
    { time: true, default: { h: 2 } },
    { checkbox: true, label: "<b>Agreed</b>", defValue: "true", onchange },
    { select: { values: ["a", "b"].map((v) => ({ v, l: `<i>${v}` })), default: "b" } },
    { text: true, defValue: "\nlines" },
    { upload: true, placeholder: "Choose" },
    { text: true, defValue: 0 },
  ];
  inputDialogNew({ values, success });
  accept();
  expect(success).not.toHaveBeenCalled();
  expect(document.querySelector<HTMLElement>(".alert")!.hidden).toBe(false);

  await userEvent.keyboard("Anna");
  await page.getByLabelText("Minutes").fill("5");
  await page.getByLabelText("Agreed").click();
  expect(onchange.mock.lastCall![0]).toBe(true);
  const upload = document.querySelector(".upload input")!;
  await userEvent.upload(upload, new File([], "a.txt"));
  await expect.poll(() => document.querySelector(".uploaded")!.textContent).toContain("Invalid format");
  const picture = await new Promise<Blob | null>((done) => document.createElement("canvas").toBlob(done));
  await userEvent.upload(upload, new File([picture!], "<img>.png", { type: "image/png" }));
  await expect.poll(() => document.querySelector(".uploaded")!.textContent).toBe("<img>.png");
  accept();
  expect(isOpen()).toBe(true);
  accept();
  const file = expect.objectContaining({ ext: "png" });
  const time = { d: 0, h: 2, m: 5, s: 0 };
  expect(success).toHaveBeenLastCalledWith({ name: "Anna", 1: time, 2: true, 3: "b", 4: "\nlines", 5: file, 6: "" });
  expect(isOpen()).toBe(false);
  expect(document.querySelector(".loading")).toBeNull();
});
