import { expect, it } from "vitest";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import type { DisplayMessage, DisplayRoom, FileInfo } from "#entities/chat/types";
import { getDisplayName } from "../people/displayNames";
import { formatPreview } from "./roomPreview";
import { createChatState } from "../state";

const ben = "PBenxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx";
const eva = "PEvaxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx";
/** Without a profile on the chain. */
const nobody = "PNobodyxxxxxxxxxxxxxxxxxxxxxxxxxxx";

const state = createChatState(
  {
    getUser: (address) =>
      address === ben ? { address, name: "Ben", image: "", about: "", site: "", language: "" } : undefined,
    hasNone: (address) => address === nobody,
    enqueueProfiles: () => {},
  },
  getMatrixClientService(),
);
state.accountAddress.value = "PMe";
state.memberDisplayNames.value = new Map([
  [ben, "Somebody else"],
  [eva, "a".repeat(20)],
  [nobody, "Ben"],
]);

it("names people by their chain profile, not by what they call themselves in rooms", () => {
  expect(getDisplayName(state, ben)).toBe("Ben");
  expect(getDisplayName(state, eva)).toBe("PEvaxxxx…xxxx");
  expect(getDisplayName(state, nobody)).toBe("PNobodyx…xxxx");
  expect(getDisplayName(state, "")).toBe("?");
  state.localAliases.value = new Map([[ben, "Benny"]]);
  expect(getDisplayName(state, ben)).toBe("Benny");
  state.localAliases.value = new Map();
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
  [{ type: "system", content: `!abc:server went away` }, "system.unknownEvent"],
])("previews %o", (message, preview) => {
  const whole = { id: "$1", senderId: ben, content: "", type: "text", ...message } as DisplayMessage;
  const room = { isGroup: false } as DisplayRoom;
  expect(formatPreview(state, whole, room, (key) => key)).toBe(preview);
});

it("says who spoke in a group", () => {
  const preview = (senderId: string) =>
    formatPreview(
      state,
      { senderId, content: "hi", type: "text" } as DisplayMessage,
      { isGroup: true } as DisplayRoom,
      (key) => key,
    );
  expect([ben, eva, "PMe"].map(preview)).toEqual(["Ben: hi", "common.unknownUser: hi", "contactList.you: hi"]);
});
