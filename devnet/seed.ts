/** The accounts and channels of a new local network. */
import { newPhrase } from "./accounts.ts";
import type { PlatformControls } from "./platform/index.ts";
import { writePost } from "./platform/sampleChannel.ts";

export interface Person {
  name: string;
  phrase: string;
}

interface Channel {
  name: string;
  about: string;
  language: string;
  /** Newest last; a title, a text, and tags. */
  posts: [title: string, text: string, ...tags: string[]][];
}

const channels: Channel[] = [
  {
    name: "Night Sky",
    about: "What to see above the roofs this week",
    language: "en",
    posts: [
      [
        "Start with the Moon",
        "It needs no dark place and no telescope. Look along the line between light and shadow: the craters stand out best there.",
        "astronomy",
      ],
      [
        "How to find Polaris",
        "Take the two outer stars of the Big Dipper's bowl and go on for five times their distance.",
        "astronomy",
        "howto",
      ],
      [
        "Red light, please",
        "Your eyes need twenty minutes to get used to the dark, and one look at a white screen to lose it again. Most phones have a red filter among the accessibility settings.",
        "howto",
      ],
      [
        "Jupiter's moons",
        "Any pair of binoculars shows four small dots beside Jupiter. Draw them tonight and again tomorrow: they will have moved.",
        "astronomy",
      ],
    ],
  },
  {
    name: "Bread and Salt",
    about: "Simple baking, tried at home",
    language: "en",
    posts: [
      [
        "The overnight loaf",
        "500 g flour, 350 g water, 10 g salt, a pinch of yeast. Mix in the evening, fold once, sleep. Bake hot, with the lid on for the first half hour.",
        "baking",
        "recipe",
      ],
      ["Why the crumb is gummy", "Nearly always the bread was cut too early. Give it an hour on the rack.", "baking"],
      [
        "Old bread is an ingredient",
        "Crumbs for dumplings, cubes for soup, slices for the pan with an egg. Nothing here gets thrown away.",
        "recipe",
      ],
    ],
  },
  {
    name: "Тихие маршруты",
    about: "Прогулки на полдня без машины",
    language: "ru",
    posts: [
      [
        "Вдоль реки до старой мельницы",
        "Девять километров, почти всё время в тени. Автобус обратно ходит раз в час, последний в 20:40.",
        "прогулки",
      ],
      [
        "Что положить в рюкзак",
        "Вода, сухие носки, тёплая кофта и что-нибудь к чаю. Остальное обычно едет туда и обратно зря.",
        "советы",
      ],
      ["Лес после дождя", "Лучшее время для запахов и худшее для белых кроссовок.", "прогулки"],
    ],
  },
];

const HOUR = 3600;

/** Creates two accounts that follow some channels, and returns their recovery phrases. */
export function seed(platform: PlatformControls): Person[] {
  const people = ["Alice", "Boris"].map((name) => ({ name, phrase: newPhrase() }));
  const addresses = people.map(
    ({ name, phrase }) => platform.createAccount({ secret: phrase, name, coins: 25 }).address,
  );
  const now = Math.floor(Date.now() / 1000);

  channels.forEach(({ name, about, language, posts }, channelIndex) => {
    const author = platform.createAccount({ name, about }).address;
    for (const reader of addresses) platform.publish(reader, "subscribe", { address: author });
    posts.forEach(([title, text, ...tags], i) => {
      const time = now - (posts.length - i) * 20 * HOUR + channelIndex * 5 * HOUR;
      const post = writePost(platform, author, { title, text, tags }, time);
      if (i) return;
      const msg = JSON.stringify({
        message: language === "ru" ? "Спасибо!" : "Thank you!",
        url: "",
        images: [],
        info: "",
      });
      platform.publish(addresses[0], "comment", { postid: post, msg, parentid: "", answerid: "" }, time + HOUR);
      platform.publish(addresses[1], "upvoteShare", { share: post, value: 5 }, time + HOUR);
    });
  });
  const address = platform.createSampleChannel();
  for (const reader of addresses) platform.publish(reader, "subscribe", { address });
  platform.mine();
  return people;
}
