/**
 * Search words for emoji, in English and Russian. Emoji that are not listed are found only by their category.
 */
const TABLE = `
😀 | grinning cheerful cheery grin happy laugh nice smile smiling | широко улыбается радость смех счастье улыбка
😃 | grinning big eyes awesome grin happy mouth open smile | смеется весело радость рот смех улыбка
😄 | grinning smiling eyes eye grin happy laugh lol mouth | смеется закрытыми глазами глаза закрытые радость смех смеяться улыбка
😁 | beaming smiling eyes eye grin grinning happy nice smile | светится счастья весело глаза зубы ржать смех счастье улыбка
😆 | grinning squinting closed eyes haha hahaha happy laugh lol | смеется прищуренными глазами глаза закрытые лол радость смех смешно
😅 | grinning sweat cold dejected excited mouth nervous open smile | нервно смеется лол нервный облегчение открытый пот рот смех
😂 | joy tears laugh crying lol | слёзы смех плачу ржу
🤣 | rolling floor laughing crying funny haha happy hehe hilarious | катается со смеху глаза катаюсь плач пол ржака ржач
😊 | smiling eyes blush eye glad satisfied smile | довольно улыбается глаза довольный закрытые краснеть легкая радость румянец
😇 | smiling halo angel angelic angels blessed fairy fairytale fantasy | нимбом ангел глаза добрый закрытые легкая невинная нимб улыбка
🙂 | slightly smiling happy smile | слегка улыбается легкая радость смайлик улыбка
🙃 | upside-down hehe smile | вверх тормашками ногами перевернутый смайлик улыбка
😉 | wink ;) | подмигивание
😌 | relieved calm peace relief zen | испытывает облегчение богу довольный обошлось пронесло слава улыбка хорошо
😍 | smiling heart-eyes 143 bae eye feels hearts ily kisses | влюбленное без ума вау влюбленность восторг глаза люблю обожаю
🥰 | smiling hearts 3 adore crush heart ily love romance | улыбающееся сердечками люблю любовь нежность обожаю радость романтика румянец
😘 | blowing kiss adorbs bae flirt heart ily love lover | воздушный поцелуй губы комплимент любовь подмигивание сердечко скучаю флирт
😗 | kissing 143 date dating flirt ily kiss love smooch | целует люблю любовь нежность поцелуй романтика скучаю флирт чмок
😙 | kissing smiling eyes 143 closed date dating eye flirt | счастливый поцелуй глаза любовь свидание улыбка флирт чмок
😚 | kissing closed eyes 143 bae blush date dating eye | целует закрытыми глазами глаза закрытые поцелуй румянец флирт целовать
😋 | savoring delicious eat full hungry savor smile smiling | вкусно вкус еда объедение отлично смаковать язык
😛 | tongue awesome cool nice party stuck-out sweet | показывает язык вот высунуть забавно смешно улыбка ха шутка
😜 | winking tongue crazy epic eye funny loopy nutty party | показывает язык подмигивает весело глаз забавно подмигнуть показать розыгрыш
🤪 | zany crazy eye eyes goofy large small | сумасшедшее крейзи показать псих сдвиг сошел сумасшедший ума фазе
😝 | squinting tongue closed eye eyes gross horrible omg stuck-out | морщится показывает язык бе гадость жмуриться омг отвращение показать
🤑 | money-mouth money mouth paid | деньги глазах баксы богатый выиграть джекпот доллары лотерея мани
🤗 | smiling open hands hug hugging | обнимает встречи обнимашки объятия пока привет радость руки румянец
🤭 | hand over mouth giggle giggling oops realization secret shock | прикрывает рот рукой лишнее ляпнуть посмеиваться проговорился секрет смешок
🤫 | shushing quiet shh shush | тс-с-с говори закрой никому секрет тайна тихо тсс узнает
🤔 | thinking chin consider hmm ponder pondering wondering | думает думаю знаю интересно мозгами озадачен пораскинуть размышлять сложно
🤐 | zipper-mouth keep mouth quiet secret shut zip zipper | рот замке говори могила молния никому секрет скажу тайна
🤨 | raised eyebrow disapproval disbelief distrust emoji hmm mild skeptic | не верит быть верю может недоверие подозрение правда скептик
😐 | neutral awkward blank deadpan expressionless fine jealous meh oh | все равно безразличие незаинтересованный равнодушие скептик скучно усталость эмоций
😑 | expressionless awkward dead fine inexpressive jealous meh not oh | без эмоций безразличие надоело незаинтересованный нет ничего совсем спать
😶 | without mouth awkward blank expressionless mouthless mute quiet secret | без рта молчание немой нет рыба секрет слов тайна
😏 | smirking boss dapper flirt homie kidding leer shade slick | ухмыляется задумал подмигнуть подозрение попался пошутил ухмылка хитрый шутка
😒 | unamused bored fine jealous jel jelly pissed smh ugh | скучает гадость грустно надоело недовольный противно скука скучно тоска
🙄 | rolling eyes eyeroll shade ugh whatever | закатывает глаза блин закатить закончится когда надоело омг скука
😬 | grimacing awk awkward dentist grimace grinning smile smiling | гримаса злой злость злюсь зубы кривляться показать рожа
🤥 | lying liar lie pinocchio | лжец буратино врать врешь ложь обман обманывать пиноккио
😎 | smiling sunglasses awesome beach bright bro chilling cool rad | темных очках защита клево круто очки свет солнечные солнце
🤓 | nerd brainy clever expert geek gifted glasses intelligent smart | очкарик ботан заучка интеллигент радость улыбка умник эврика
🧐 | monocle classy fancy rich stuffy wealthy | моноклем дедукция детектив доказательства изучение монокль расследование сомнение ученый
😕 | confused befuddled confusing dunno frown hm meh not sad | замешательстве замешательство недовольный непонятно огорчен плохо расстроен сбит сомнение
😟 | worried anxious butterflies nerves nervous sad stress stressed surprised | беспокоится беспокойство расстройство тревога тревожность
🙁 | slightly frowning frown sad | немного грустит грустный досада недовольный огорчен печаль плохо разочарован
☹️ | frowning frown sad | грустит грустный досада недовольный несчастный очень печаль плохо расстроен
😮 | open mouth believe forgot omg shocked surprised sympathy unbelievable | удивление вау верю изумление невероятно ого омг ошеломление ужас
😯 | hushed epic omg stunned surprised whoa woah | неприятный сюрприз вау верю ого омг удивление
😲 | astonished cost no omg shocked totally way | шоке вау глаза изумление лоб ого омг ох потрясение
😳 | flushed amazed awkward crazy dazed dead disbelief embarrassed geez | краснеет извини обидел прости румянец смущение стесняется стыдно хотел
🥺 | pleading begging big eyes mercy not please pretty puppy | умоляет большие глаза грустно почему просить сжалься слезы умолять
😦 | frowning open mouth caught frown guard scared scary surprise | изумлении изумление испуг неприятный ого омг страх сюрприз устал
😧 | anguished forgot scared scary stressed surprise unhappy what wow | страдает боль забыл испуг неприятный омг страдаю стресс сюрприз
😨 | fearful afraid anxious blame fear scared worried | боится беспокоится боюсь волнуюсь жуть испуг омг страх
😰 | anxious sweat blue cold eek mouth nervous open rushed | сильно беспокоится беспокоюсь волнуюсь грусть замерз плакать плач пот
😥 | sad but relieved anxious call close complicated disappointed not | обошлось беспокоюсь грустно облегчение плач пот пронесло разочарован тревога
😢 | crying awful cry feels miss sad tear triste unhappy | плачет грустный жаль обидно печаль плакать плач слеза
😭 | loudly crying bawling cry sad sob tear tears unhappy | слезы рекой за навзрыд несчастный плач почему реветь что
😱 | screaming fear epic fearful munch scared scream screamer shocked | ужасе испуг крик кричать нет омг страх ужас шок
😖 | confounded annoyed confused cringe distraught feels frustrated mad sad | растерянности гадость кринж невкусно непонятно неприятно растерян сбит толку
😣 | persevering concentrate concentration focus headache persevere | упорство боль головная достало мигрень настойчивость упорный упрямый хватит
😞 | disappointed awful blame dejected fail losing sad unhappy | разочарование виноват грустно жаль лузер неудача обида обижен печаль
😓 | downcast sweat close cold feels headache nervous sad scared | холодном поту беспокойство боль волнуюсь головная депресняк нервничаю уныние
😩 | weary crying fail feels hungry mad nooo sad sleepy | усталость гадость достало надоело нет плач сил устал фу
😪 | sleepy crying good night sad sleep sleeping tired | хочет спать ночи плакать плач пора сон сплю спокойной
🤤 | drooling | пускает слюни
😴 | sleeping bed bedtime good goodnight nap night sleep tired | спит боковую ночи пора сон спать спокойной уснул устал
😷 | medical mask cold dentist dermatologist doctor dr germs medicine | медицинской маске болеть вирус врач заражение карантин маска медик
🤒 | thermometer ill sick | градусником во рту болеть больной вирус градусник грипп жар
🤕 | head-bandage bandage hurt injury ouch | перевязанной головой бинт болеть больной гипс перевязка повязка пострадал
🤢 | nauseated gross nasty sick vomit | тошнит блевать болезнь выворачивать вырвет зеленый морская наизнанку отравиться
🤮 | vomiting barf ew gross puke sick spew throw up | рвота блевать болезнь вырвало гадость морская отравиться плохо тошнит
🤧 | sneezing fever flu gesundheit sick sneeze | чихает апчхи насморк пчхи
🥵 | hot dying feverish heat panting red-faced sweating tongue | жар болеть лихорадка плохо пот солнечный температура удар умираю
🥶 | cold blue blue-faced freezing frostbite icicles subzero teeth | мерзнет болею дубак зубы мерзнуть мороз озноб синий снег
🥴 | woozy dizzy drunk eyes intoxicated mouth tipsy uneven wavy | чувствует головокружение глазах голова кружится мутит окосел плохо плывет
😵 | crossed-out eyes dead dizzy feels knocked out sick tired | головокружение болею глаза голова крестики кружится мертвый плохо смерть
🤯 | exploding head blown explode mind mindblown no shocked way | взрыв мозга быть голова может не омг шок
🤠 | cowboy hat cowgirl | ковбойской шляпе веселый вестерн ковбой радость техас улыбка шапка
👍 | thumbs up like yes good ok +1 | палец вверх лайк да хорошо класс
👎 | thumbs down -1 bad dislike good hand no nope | большой палец вниз бу недоволен недовольна нет плохо порицание
👊 | oncoming fist absolutely agree boom bro bruh bump clenched | кулак бокс боксировать бро кулачок опасность рука удар
✊ | raised fist clenched hand punch solidarity | поднятый кулак пальцы рука удар
🤛 | left-facing fist leftwards | кулак влево рука
🤜 | right-facing fist rightwards | кулак вправо рука
👏 | clapping hands applause approval awesome clap congrats congratulations excited | аплодисменты движение жест овация рука хлопать
🙌 | raising hands celebration gesture hand hooray praise raised | ура вверх жест класс отлично победа руки
👐 | open hands hand hug jazz swerve | ладони стороны врозь открытые рука руки
🤲 | palms up together cupped dua hands pray prayer wish | ладони лодочкой вверх вместе горсть дуа желание молитва молиться
🤝 | handshake agreement deal hand meeting shake | рукопожатие встреча договорились руки согласие соглашение
🙏 | pray please hope folded hands thank | молюсь пожалуйста спасибо ладони надежда
✍️ | writing hand write | пишущая рука бумага написать писать письмо пишет пишу ручка
💅 | nail polish bored care cosmetics done makeup manicure whatever | маникюр готово кисть косметика лак ногти пальцы руки скука
🤳 | selfie camera phone | селфи снимок телефон
💪 | flexed biceps arm beast bench bodybuilder bro curls flex | бицепс атлет зал качать качок мышцы сила спорт
👈 | backhand index pointing left finger hand point | указывающий налево палец влево жест направление рука тыльная указательный
👉 | backhand index pointing right finger hand point | указывающий направо палец вправо жест направление рука тыльная указательный
☝️ | index pointing up finger hand point this | указательный палец вверх внимание направление послушайте рука
👆 | backhand index pointing up finger hand point | указывающий вверх палец выше жест наверх направление рука тыльная
🖕 | middle finger hand | средний палец жест рука фак
👇 | backhand index pointing down finger hand point | указывающий вниз палец жест направление ниже рука тыльная указательный
✌️ | victory hand peace v | жест v виктория мир пальцы победа рука
🤞 | crossed fingers cross finger hand luck | скрещенные пальцы везение жест скрестить удача
🖖 | vulcan salute finger hand hands | вулканский салют жест пальцы приветствие рука спок
🤘 | sign horns finger hand rock-on | рокерский жест коза пальцы рок рука фанат
🤙 | call hand hang loose shaka | жест позвони мне набери рука серферский шака
🖐️ | hand fingers splayed finger raised stop | раскрытая ладонь пальцы рука стоп
✋ | raised hand 5 five high stop | поднятая ладонь вверх пальцы пять рука стоп
👋 | waving hand bye cya g2g greetings gtg hello hey | машет рукой взмах привет приветствие прощание рука
👌 | ok hand awesome bet dope fleek fosho got gotcha legit | жест все хорошо ок окей отлично рука ясно
🤏 | pinching hand amount bit fingers little small sort | жест мало небольшое количество немного чуть-чуть
❤️ | red heart emotion love | алое сердце красное любовь свидание чувства эмоции
🧡 | orange heart 143 | оранжевое сердце любовь свидание чувства эмоции
💛 | yellow heart 143 cardiac emotion ily love | желтое сердце любовь чувство эмоции
💚 | green heart 143 emotion ily love romantic | зеленое сердце любовь чувства эмоции
💙 | blue heart 143 emotion ily love romance | синее сердце голубое любовь чувства эмоции
💜 | purple heart 143 bestest emotion ily love | фиолетовое сердце любовь сиреневое чувства эмоции
🖤 | black heart evil wicked | черное сердце злое
🤍 | white heart 143 | белое сердце любовь чувства эмоции
🤎 | brown heart 143 | коричневое сердце любовь чувства эмоции
💘 | heart arrow 143 adorbs cupid date emotion ily love | сердце пронзенное стрелой купидон лук любовь стрела
💝 | heart ribbon 143 anniversary emotion ily kisses valentine xoxo | сердце лентой валентин валентинка лента люблю любовь перевязано подарок
💖 | sparkling heart 143 emotion excited good ily kisses morning | сверкающее сердце блеск звездочки любовь радость
💗 | growing heart 143 emotion excited heartpulse ily kisses muah | растущее сердце биение больше влюбленность любовь размер ритм чувства
💓 | beating heart 143 cardio emotion heartbeat ily love pulsating | пульсирующее сердце бьется красное пульсирует розовое
💞 | revolving hearts 143 adorbs anniversary emotion heart | вращающиеся сердца вращение два круги танец любви
💕 | two hearts 143 anniversary date dating emotion heart ily | два сердца влюблен влюблена влюбленные любовь отношения свидание сердечки
💌 | love letter heart mail romance valentine | любовное письмо валентинка записка любовь почта тайна
💋 | kiss mark dating emotion heart kissing lips romance sexy | след поцелуя губы любовь помада поцелуй романтика свидание целовать
💍 | ring diamond engaged engagement married romance shiny sparkling wedding | кольцо бриллиант драгоценный камень обручальное помолвка свадьба
💎 | gem stone diamond engagement jewel money romance wedding | драгоценный камень алмаз драгоценность цена
💔 | broken heart break crushed emotion lonely sad | разбитое сердце разочарование части
❣️ | heart exclamation heavy mark punctuation | восклицательный знак виде сердца восклицание препинания сердце восклицательного знака
💟 | heart decoration 143 emotion hearth purple white | значок сердце белое квадрат любовь сиреневый фиолетовый чувства эмоция
♥️ | heart suit card emotion game hearts | червы игра карты масть
✅ | check mark button checked checkmark complete completed done fixed | белая галочка готово знак проверено проверка сделано
❌ | cross mark cancel multiplication multiply x | крестик закрытие значок отмена умножение
❗ | red exclamation mark punctuation | красный восклицательный знак восклицание пунктуация
❓ | red question mark punctuation | красный вопросительный знак вопрос вопроса пунктуация
💯 | hundred perfect 100 | сто процентов 100 отлично
🔥 | fire af burn flame hot lit litaf tool | огонь костер очаг пламя
✨ | sparkles magic sparkle star | блестки блестка звезда звезды искры мерцание свет
🌟 | glowing star glittery glow night shining sparkle win | сияющая звезда свет сияние
💥 | collision bomb boom collide comic explode | взрыв бомба бум вспышка искра столкновение
💢 | anger symbol angry comic mad upset | значок гнев злость ярость
💤 | zzz comic good goodnight night sleep sleeping sleepy tired | сон ночи ночь спать спокойной храп
💨 | dashing away cloud comic dash fart fast go gone | исчезновение быстро дым облако облачко пукнуть пыли пыль убежать
💫 | dizzy comic shining shooting star stars | кружащаяся звезда астероид головокружение звездочка звезды метеорит
👀 | look eyes body eye googly omg peep see seeing | глаза два наблюдать подглядывать смотреть тело человек
💬 | speech balloon bubble comic dialog message sms talk text | облачко многоточием диалог идеи многоточие мысли мысль речь сообщение
💭 | thought balloon bubble cartoon cloud comic daydream decisions dream | облачко мыслями идеи изобретения мечты мысли размышления
🗨️ | left speech bubble balloon dialog | пустое облачко диалог мнение мысль речь слева
📢 | loudspeaker address communication loud public sound | громкоговоритель внимание звук обращение объявление рупор
🔔 | bell break church sound | колокольчик будильник звонок колокол
🔕 | bell off mute | колокол выключен без звука
`;

const rows = TABLE.trim()
  .split("\n")
  .map((row) => row.split(" | "));

export const EMOJI_KEYWORDS_EN = new Map(rows.map(([emoji, english]) => [emoji, english]));
export const EMOJI_KEYWORDS_RU = new Map(rows.map(([emoji, , russian]) => [emoji, russian]));
