import { describe, expect, it } from "vitest";
import { DEFAULT_MATRIX_HOST } from "#entities/chat/identifiers";
import { hexEncodeName } from "#entities/platform/hexName";
import * as messages from "./index";

const ADDRESS = "PGx4kW9mLq2hTz7vYc3nRb8fKd5sJw6aEu";
const HEX = hexEncodeName(ADDRESS);
const POST = "0123456789abcdef".repeat(4);
const resolve = (id: string) => (id === HEX ? "Anna" : undefined);

/** For each function: arguments and what it must give for them. */
const cases: [(...args: never[]) => unknown, [unknown[], unknown][]][] = [
  [
    messages.isVideoNote,
    [
      [[{ videoNote: true }], true],
      [[{ [messages.VIDEO_NOTE_KEY]: true }], true],
      [[{}], false],
      [[undefined], false],
    ],
  ],
  [
    messages.isVoiceMessage,
    [
      [["m.audio", undefined, undefined], true],
      [["m.file", undefined, { waveform: [] }], false],
      [["m.file", undefined, { waveform: [1] }], true],
      [["m.file", { [messages.VOICE_KEY]: {} }, undefined], true],
    ],
  ],
  [
    messages.messageTypeFromMime,
    [
      [["audio/ogg"], "audio"],
      [["image"], "file"],
      [[""], "file"],
    ],
  ],
  [
    messages.ensureFileExtension,
    [
      [["a", "image/jpeg; q=1"], "a.jpg"],
      [["a", "image/avif"], "a.avif"],
      [["a.tar.gz", "image/png"], "a.tar.gz"],
      [["a", "encrypted/x"], "a.bin"],
      [["a", "constructor"], "a.bin"],
    ],
  ],
  [
    messages.addressFromMatrixId,
    [
      [[`@${HEX}:${DEFAULT_MATRIX_HOST}`], ADDRESS],
      [[`@${HEX}:elsewhere`], `@${HEX}:elsewhere`],
      [[`@${HEX}0:${DEFAULT_MATRIX_HOST}`], `${HEX}0`],
      [["@bot:" + DEFAULT_MATRIX_HOST], "bot"],
    ],
  ],
  [
    messages.humanizeHexIds,
    [
      [[`hi @${HEX}:server!`], `hi ${ADDRESS}`],
      [[`${HEX} ${"0".repeat(39)}`], `${ADDRESS} ${"0".repeat(39)}`],
      [["0".repeat(40)], "00000000…"],
    ],
  ],
  [
    messages.looksLikeHashName,
    [
      [["Al"], false],
      [["A"], true],
      [["!room:server"], true],
      [["#abcdef"], true],
      [["0123abcd…"], true],
      [["Anna and Bob at the sea"], false],
      [["Rechtsschutzversicherung"], false],
      [[ADDRESS], true],
    ],
  ],
  [
    messages.isUsableDisplayName,
    [
      [["Anna"], true],
      [["@a:b"], false],
      [["a".repeat(20)], false],
      [["a".repeat(19)], true],
      [["PBenBenB…nBen"], false],
    ],
  ],
  [
    messages.isValidRoomId,
    [
      [["!a_b=c:server.org:8448"], true],
      [["a:server"], false],
      [["!a"], false],
      [[5], false],
    ],
  ],
  [
    messages.isNearTimestamp,
    [
      [[60_000, 0], true],
      [[0, 60_001], false],
      [[0, undefined], false],
    ],
  ],
  [
    messages.renderMentions,
    [
      [[`hi @${HEX}:anna_б!`], "hi @anna_б!"],
      [[`hi @${HEX}:anna!`, resolve], "hi @Anna!"],
      [[`hi @${HEX}:सुनीता!`, resolve], "hi @Anna!"],
      [[`@${"a".repeat(33)}:anna`], `@${"a".repeat(33)}:anna`],
      [[undefined], ""],
    ],
  ],
  [
    messages.replacePostLinks,
    [
      [[`see HTTPS://merelin.example/post?a=1&s=${POST}&b=%20#top now`], "see 📝 Merelin post now"],
      [[`merelin://index?v=${POST}`], "📝 Merelin post"],
      [[`📝 Merelin post, merelin://index?v=${POST}`, "пост"], "пост, пост"],
      [[`https://merelinXexample/post?s=${POST}`], `https://merelinXexample/post?s=${POST}`],
    ],
  ],
  [
    messages.parsePostLink,
    [
      [[`merelin://post?s=${POST.toUpperCase()}`], { txid: POST, isVideo: false }],
      [[`https://merelin.example/post?s=${POST}&video=1&c=${POST}`], { txid: POST, commentId: POST, isVideo: true }],
      [[`https://merelin.example/index?v=${POST}#comment-${POST}`], { txid: POST, commentId: POST, isVideo: true }],
      [[`merelin://post?s=${POST.slice(1)}`], undefined],
      [[`https://merelin.example.org/post?s=${POST}`], undefined],
      [["merelin.example"], undefined],
    ],
  ],
  [
    messages.isSafeUrl,
    [
      [["https://example.org/a"], true],
      [["www.example.org"], true],
      [["http://172.32.0.1"], true],
      [["http://172.20.1.1"], false],
      [["http://192.168.0.5"], false],
      [["http://2130706433"], false],
      [["http://localhost:8080"], false],
      [["JavaScript:alert(1)"], false],
      [["ftp://example.org"], false],
      [["http://"], false],
    ],
  ],
  [
    messages.segmentMessageText,
    [
      [[""], [{ type: "text", content: "" }]],
      [
        ["see www.a.org now"],
        [
          { type: "text", content: "see " },
          { type: "link", content: "www.a.org", href: "https://www.a.org" },
          { type: "text", content: " now" },
        ],
      ],
      [
        [`https://merelin.example/post?s=${POST}`],
        [{ type: "merelinLink", content: `https://merelin.example/post?s=${POST}`, txid: POST, isVideo: false }],
      ],
      [[`@${HEX}:anna`], [{ type: "mention", content: "@anna", userId: HEX }]],
      [[`https://a.org/@${HEX}:anna`], [expect.objectContaining({ type: "link" })]],
      [
        ["(www.a.org/b)."],
        [
          { type: "text", content: "(" },
          { type: "link", content: "www.a.org/b", href: "https://www.a.org/b" },
          { type: "text", content: ")." },
        ],
      ],
      [["https://a.org/b_(c)"], [expect.objectContaining({ type: "link", content: "https://a.org/b_(c)" })]],
      [["http://localhost"], [{ type: "text", content: "http://localhost" }]],
      ...[
        ["https://a.org/b", "。密码"],
        ["https://a.org", "」を見て"],
        ["https://zh.wikipedia.org/wiki/你好，李焕英", "。"],
        ["https://ja.wikipedia.org/wiki/C言語", ""],
        ["https://ar.wikipedia.org/wiki/القاهرة", "؟"],
        ["https://ru.wikipedia.org/wiki/Ёлка", ", да"],
        ["https://пример.рф/поиск?q=ёлка", ""],
        ["https://例え.テスト/道", ""],
      ].map(([content, rest]): [string[], object[]] => [
        [content + rest],
        [expect.objectContaining({ type: "link", content }), ...(rest ? [{ type: "text", content: rest }] : [])],
      ]),
    ],
  ],
  [
    messages.firstLink,
    [
      [["see www.a.org, https://a.org/b, https://a.org/c"], "https://a.org/b"],
      [["https://a.org/b。密码"], "https://a.org/b"],
      [["https://a.org/密码是一二三四"], ""],
      [["https://a.org/bรหัสผ่าน"], ""],
      [["https://a.org/b에서"], ""],
      [["https://ru.wikipedia.org/wiki/Ёлка"], "https://ru.wikipedia.org/wiki/Ёлка"],
      [["https://ar.wikipedia.org/wiki/القاهرة؟"], "https://ar.wikipedia.org/wiki/القاهرة"],
    ],
  ],
  [
    messages.parseCallLinkBody,
    [
      [
        [messages.buildCallLinkBody({ url: "https://call", label: "" })],
        { url: "https://call", label: "https://call" },
      ],
      [[messages.buildCallLinkBody({ url: "ftp://call", label: "x" })], undefined],
      [['{ "_callLink":true,"url":"https://call"}'], undefined],
      [['{"_callLink":true'], undefined],
    ],
  ],
];

describe.each(cases.map(([call, rows]) => ({ name: call.name, call, rows })))("$name", ({ call, rows }) => {
  it.each(rows)("%j gives %j", (args, expected) => {
    expect(call(...(args as never[]))).toEqual(expected);
  });
});

it("a text of many links is split into a limited number of segments, without losing text", () => {
  const text = "www.a ".repeat(10_000);
  const segments = messages.segmentMessageText(text);
  expect(segments.length).toBeLessThan(500);
  expect(segments.map(({ content }) => content).join("")).toBe(text);
});

describe("fillSystemTemplate", () => {
  const name = (address: string) => ({ A: "$& Ann", B: "Bob" })[address]!;

  it("fills each placeholder once", () => {
    const text = messages.fillSystemTemplate("{sender} invited {target}, {sender}", "A", "B", name);
    expect(text).toBe("$& Ann invited Bob, {sender}");
  });

  it("translates its localisation keys", () => {
    const translate = (key: string, parameters: object) => key + JSON.stringify(parameters);
    const text = messages.fillSystemTemplate("system.left", "A", undefined, name, translate, { sender: "Eve" });
    expect(text).toBe('system.left{"sender":"Eve"}');
    const inWords = (key: string) => ({ "system.own.left": "You left" })[key] ?? key;
    const fill = (template: string) => messages.fillSystemTemplate(template, "A", "B", name, inWords, {}, "A");
    expect([fill("system.left"), fill("system.callWith")]).toEqual(["You left", "system.callWith"]);
    expect(messages.fillSystemTemplate("system.invited", "A", "B", name, translate, {}, "B")).toContain("system.you");
  });
});
