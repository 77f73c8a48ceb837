import { afterEach, describe, expect, test, vi } from "vitest";
import { Comment, kits, Transaction, UserInfo, type ChainRecord } from "./index";
import { sampleOf } from "./testRecords";

afterEach(() => vi.unstubAllGlobals());

test.each(Object.keys(kits.c))("%s is the same after it was stored", (type) => {
  const record = sampleOf(type);
  const restored = new kits.c[type]();
  restored.import(JSON.parse(JSON.stringify(record.export(true))));
  const essence = (one: ChainRecord) => [one.type, one.typeop?.(), one.serialize?.(), one.opreturn?.(), one.export()];
  expect(essence(restored)).toEqual(essence(record));
  expect(record.validation()).toBeFalsy();
  expect(record.export(true)).toMatchObject({ type: record.type });
});

describe("a profile", () => {
  const named = (name: string) => {
    const record = new UserInfo();
    record.name.set(name);
    return record;
  };

  test.each([
    ["x".repeat(20), false],
    ["x".repeat(21), "namelength"],
    ["Hal-Vo 1 ra", "halvora"],
    ["xMERELINx", "merelin"],
  ])("named %s: %s", (name, answer) => {
    expect(named(name).validation()).toBe(answer);
  });

  test("only the platform's own accounts take its names", () => {
    vi.stubGlobal("app", { user: { address: { value: "Pown" } }, platform: { whiteList: ["Pown"] } });
    expect(named("halvora").validation()).toBe(false);
  });

  test.each([
    ["data:image/png;base64,iVBO", "https://images/1"],
    ["data:image/png;base64,", "data:image/png;base64,"],
    ["https://images/0", "https://images/0"],
  ])("its picture %s becomes %s", async (image, expected) => {
    const record = named("Alice");
    record.image.set(image);
    const done = vi.fn();
    await record.uploadImage({ imageUploader: { upload: async () => "https://images/1" } }, done);
    expect(record.image.v).toBe(expected);
    expect(done).toHaveBeenCalledWith();
  });

  test("the hashed text, and the form that the node gets", () => {
    const record = named("Alice");
    record.language.set("en");
    record.keys.set(["a", "", "b"]);
    record.keys.set("c");
    expect(record.serialize()).toBe("Aliceen[]a,b,c");
    expect(record.export()).toEqual({ n: "Alice", l: "en", a: "", s: "", i: "", b: "[]", r: "", k: "a,b,c" });
  });
});

describe("a comment", () => {
  test("is new, an edit or a deletion", () => {
    const comment = new Comment("post");
    expect(comment.validation()).toBe("content");
    comment.message.set('Hi "you"');
    expect(comment.serialize()).toBe('post{"message":"Hi \\"you\\"","url":"","images":[],"info":""}');
    expect(comment.export()).not.toHaveProperty("id");
    comment.id = "old";
    expect(comment.typeop()).toBe("commentEdit");
    comment.delete = true;
    expect([comment.typeop(), comment.serialize(), comment.validation()]).toEqual(["commentDelete", "post", false]);
  });

  test("has limits", () => {
    const comment = new Comment("post");
    comment.message.set("x".repeat(915));
    expect(comment.validation()).toBeNull();
    comment.message.set("x".repeat(916));
    expect(comment.validation()).toBe("messagelength");
    expect(comment.images.set(Array(10).fill("picture"))).toBe(true);
    expect(comment.images.set("one more")).toBe(false);
    expect(comment.images.v).toHaveLength(10);
  });
});

test("a transfer drops receivers without an amount", () => {
  const transfer = new Transaction();
  transfer.reciever.set([{ address: "P1", amount: 1 }, { address: "P2", amount: 0 }, { amount: 3 }]);
  transfer.feemode.set("whatever");
  expect(transfer.export()).toMatchObject({ reciever: [{ address: "P1", amount: 1 }], feemode: "exclude" });
});
