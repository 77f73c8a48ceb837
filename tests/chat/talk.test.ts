/** Conversations over our home server and, if HOMESERVER is set, over a real one. */
import { readFile } from "node:fs/promises";
import { beforeEach, describe, expect, test } from "vitest";
import { realHomeserver } from "../../devnet/homeserver/tests/realHomeserver";
import { startDevnet, type Devnet } from "../../devnet/main";
import { useChromium } from "../chromium";
import { act, directRoom, messageOf, newPerson } from "./person";
import { expectConversation } from "./expectConversation";

useChromium();

const servers = [
  { name: "our home server", matrix: {} },
  ...(realHomeserver
    ? [
        {
          name: "a real home server",
          matrix: { matrixHost: realHomeserver, matrixMirrors: [], matrixServerName: "localhost" },
        },
      ]
    : []),
];

describe.each(servers)("$name", ({ matrix }) => {
  let net: Devnet;
  beforeEach(async () => {
    net = await startDevnet();
    Object.assign(net.settings, matrix);
    return net.close;
  });

  test("a direct chat with replies, reactions, edits, polls, files and forwarded messages", async () => {
    const [anna, ben] = await Promise.all([newPerson(net, "Anna"), newPerson(net, "Ben")]);
    const roomId = await directRoom(anna, ben);
    expect(await directRoom(ben, anna)).toBe(roomId);

    await act(anna, "sendText", roomId, "Hello");
    await act(ben, "sendText", roomId, "Hi", { replyTo: await messageOf(ben, roomId, "Hello") });
    await act(anna, "react", await messageOf(anna, roomId, "Hi"), "👍");
    await act(ben, "editText", await messageOf(ben, roomId, "Hi"), "Hi Anna");

    await act(anna, "sendPoll", roomId, "Where?", ["Here", "There"]);
    const poll = await messageOf(anna, roomId, "Where?");
    await messageOf(ben, roomId, "Where?");
    await act(ben, "vote", poll, "opt-1");
    await act(anna, "vote", poll, "opt-0");
    await act(anna, "vote", poll, "opt-1");

    await act(ben, "sendFile", roomId, "map.txt", "Turn left");
    const atServer = await anna.page.evaluate((id) => engine.service().fetchHistory(id), roomId);
    expect(JSON.stringify(atServer)).not.toMatch(/"(Hello|Hi|(\* )?Hi Anna)"|Turn left/);
    const map = await messageOf(anna, roomId, "map.txt");
    const file = await act(anna, "readFile", map);
    expect(file).toMatchObject({ text: "Turn left", stored: expect.not.stringContaining("left") });
    const [saved] = await Promise.all([anna.page.waitForEvent("download"), act(anna, "saveMessageFile", map)]);
    expect([saved.suggestedFilename(), await readFile(await saved.path(), "utf8")]).toEqual(["map.txt", "Turn left"]);

    await act(anna, "sendText", roomId, "Wrong");
    const wrong = await messageOf(anna, roomId, "Wrong");
    for (const text of ["Still wrong", "All wrong"]) await act(anna, "editText", wrong, text);
    await messageOf(ben, roomId, "All wrong");
    await act(anna, "removeMessages", [wrong], true);
    await act(anna, "endPoll", poll);
    const toForward = [await messageOf(anna, roomId, "Hi Anna"), map];
    await act(anna, "sendText", roomId, "You said");
    await act(anna, "forward", toForward, roomId, { withSender: true });

    await expectConversation([anna, ben], roomId, [
      "Anna: Hello []",
      "Ben: Hi Anna [edited, to Anna: Hello, 👍 Anna]",
      "Anna: Where? [Here , There Anna,Ben, ended]",
      "Ben: map.txt []",
      "Anna: - []",
      "Anna: You said []",
      "Anna: Hi Anna [from Ben]",
      "Anna: map.txt [from Ben]",
    ]);
    expect(await anna.page.evaluate((at) => engine.service().fetchEditIds(...at), [roomId, wrong.id] as const)).toEqual(
      [],
    );
  });

  test("a group to which a member is added later", async () => {
    const people = await Promise.all(["Anna", "Ben", "Cleo"].map((name) => newPerson(net, name)));
    const [anna, ben, cleo] = people;
    const roomId = await act(anna, "createGroup", "Garden", [ben.address]);
    await act(ben, "join", roomId);
    await act(anna, "sendText", roomId, "Just us");
    await act(ben, "sendText", roomId, "Yes", { replyTo: await messageOf(ben, roomId, "Just us") });
    await messageOf(anna, roomId, "Yes");

    await anna.page.evaluate(([id, address]) => engine.chat.inviteMember(id, address), [roomId, cleo.address]);
    await act(cleo, "join", roomId);
    for (const person of people) {
      await act(person, "sendText", roomId, `${person.name} is here`);
      for (const reader of people) await messageOf(reader, roomId, `${person.name} is here`);
    }
    await act(cleo, "sendFile", roomId, "plan.txt", "Roses");
    expect(await act(ben, "readFile", await messageOf(ben, roomId, "plan.txt"))).toMatchObject({ text: "Roses" });

    const together = ["Anna: Anna is here []", "Ben: Ben is here []", "Cleo: Cleo is here []", "Cleo: plan.txt []"];
    const beginning = ["Anna: system.created", "Anna: Just us []", "Ben: Yes [to Anna: Just us]"];
    await expectConversation([anna, ben], roomId, [...beginning, ...together]);
    await expectConversation([cleo], roomId, [expect.stringMatching(/^Ben: \[encrypted\]/), ...together]);
  });
});
