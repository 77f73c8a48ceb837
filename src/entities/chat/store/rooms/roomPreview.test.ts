import { expect, it } from "vitest";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import type { DisplayMessage, DisplayRoom, FileInfo } from "#entities/chat/types";
import { matrixId } from "#entities/chat/identifiers";
import { hexEncodeName } from "#entities/platform/hexName";
import { getDisplayName } from "../people/displayNames";
import { formatPreview } from "./roomPreview";
import { createChatState } from "../state";

const ben = "PBenxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx";
const eva = "PEvaxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx";

const state = createChatState(
  {
    getUser: (address) =>
      address === ben ? { address, name: "Ben", image: "", about: "", site: "", language: "" } : undefined,
    hasNoProfile: () => false,
    enqueueProfiles: () => {},
  },
  getMatrixClientService(),
);
state.accountAddress.value = "PMe";

/** The Matrix id whose local part is the hex name of that text. */
const matrixIdFor = (text: string) => matrixId(hexEncodeName(text));

it.each([
  ["", "?"],
  [ben, "Ben"],
  [matrixIdFor(ben), "Ben"],
  [eva, "PEvaxxxx…xxxx"],
  [matrixIdFor("Ben"), matrixIdFor("Ben")],
  [matrixIdFor("BenjaminFranklinTheSecondOfHisName"), matrixIdFor("BenjaminFranklinTheSecondOfHisName")],
  ["ben", matrixId("ben")],
  ["@ben:elsewhere", "@ben:elsewhere"],
])("names %j by the chain, the address or the Matrix id: %s", (id, name) => {
  expect(getDisplayName(state, id)).toBe(name);
  expect(getDisplayName(state, addressFromMatrixId(id))).toBe(name); // as messages name their senders
  state.people.localAliases.value = new Map([[addressFromMatrixId(id), "Benny"]]);
  expect(getDisplayName(state, id)).toBe(id ? "Benny" : "?");
  state.people.localAliases.value = new Map();
});

const transfer = { txId: "", amount: 5, from: "", to: "" };
const systemMeta = { template: "{sender} joined", senderAddr: ben };

it.each<[Partial<DisplayMessage>, string]>([
  [{ content: "soup" }, "soup"],
  [{ content: "[encrypted]" }, ""],
  [{ deleted: true, content: "" }, "🚫 message.deleted"],
  [{ type: "image", content: "[photo]" }, "📷 message.photo"],
  [{ type: "image", content: "my cat" }, "📷 my cat"],
  [{ type: "audio", content: "Audio.webm", fileInfo: { name: "Audio.webm" } as FileInfo }, "🎤 message.voiceMessage"],
  [{ type: "file", content: "" }, "📎 message.file"],
  [{ type: "transfer", transferInfo: { ...transfer, proof: "mined" } }, "💸 5 NUVOT"],
  [{ type: "transfer", transferInfo: transfer, content: "Sent 5 NUVOT" }, "💸 message.transferOpen"],
  [{ type: "transfer", content: "[missing transfer]" }, "💸 message.transferMissing"],
  [{ type: "transfer", content: "5 NUVOT" }, "💸 5 NUVOT"],
  [{ type: "system", content: "x", systemMeta }, "Ben joined"],
  [{ type: "system", senderId: "PMe", callInfo: { callType: "voice", missed: true }, systemMeta }, "📞 call.noAnswer"],
  [{ type: "system", content: `!abc:server went away` }, "system.unknownEvent"],
])("previews %o", (message, preview) => {
  const whole = { id: "$1", senderId: ben, content: "", type: "text", ...message } as DisplayMessage;
  const room = { isGroup: false } as DisplayRoom;
  expect(formatPreview(state, whole, room, (key) => key)).toBe(preview);
});

it("names the sender in a group", () => {
  const preview = (senderId: string) =>
    formatPreview(
      state,
      { senderId, content: "hi", type: "text" } as DisplayMessage,
      { isGroup: true } as DisplayRoom,
      (key) => key,
    );
  expect([ben, eva, "PMe"].map(preview)).toEqual(["Ben: hi", "common.unknownUser: hi", "contactList.you: hi"]);
});
