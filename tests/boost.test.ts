/** Boosting a post pays its author, and nobody if a proxy names a false one. */
import type { Route } from "playwright";
import { expect, test } from "vitest";
import { useChromium } from "./chromium";
import { control, newAccount, signIn } from "./people";
import { button } from "./steps";

useChromium();

test("a post with a false author can't be boosted", async () => {
  const [reader, author, stranger] = await Promise.all(["Odile", "River news", "Mallory_B"].map(newAccount));
  const page = await signIn(reader);
  await control("publish", reader.address, "subscribe", { address: author.address });
  await control("writeMany", author.address, 1);
  await control("mine");
  const open = async () => {
    await page.reload();
    await page.getByRole("tab", { name: "Channels" }).click();
    await page.getByRole("listitem", { name: /^River news/ }).click();
    await button(page, "Boost").click();
  };
  await open();
  await page.getByRole("dialog").getByText(author.address).waitFor();
  await control("writeMany", stranger.address, 1);
  await control("mine");
  // a false proxy shows the stranger's post as the author's
  await page.route("**/rpc/{getprofilefeed,getrawtransactionwithmessagebyid}", async (route: Route) => {
    const postData = route.request().postData()!.replaceAll(author.address, stranger.address);
    const response = await route.fetch({ postData });
    const text = (await response.text()).replaceAll(stranger.address, author.address);
    await route.fulfill({ response, body: text });
  });
  await open();
  await page.getByText("This post was signed by somebody else").waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);
});
