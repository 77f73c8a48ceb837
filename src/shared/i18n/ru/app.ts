import { beforeStart } from "./beforeStart";

export const app = {
  ...beforeStart,
  "nav.chats": "Чаты",
  "nav.contacts": "Контакты",
  "nav.settings": "Настройки",
  "nav.newGroup": "Новая группа",
  "nav.back": "Назад",
  "nav.closeSearch": "Закрыть поиск",
  "nav.main": "Основная навигация",

  "titleBar.appName": "Kavro Chat",
  "titleBar.minimize": "Свернуть",
  "titleBar.maximize": "Развернуть",
  "titleBar.close": "Закрыть",

  "common.button": "кнопка",
  "common.cancel": "Отмена",
  "common.close": "Закрыть",
  "common.discardQuestion": "Удалить написанное?",
  "common.discardHint": "Его нельзя будет вернуть.",
  "common.discard": "Удалить",
  "common.loading": "Загружаем…",
  "common.unknownUser": "Пользователь",
  "common.encryptedChat": "Чат",

  "date.today": "Сегодня",
  "date.yesterday": "Вчера",

  "locale.en": "English",
  "locale.ru": "Русский",

  "boot.loadingScripts": "Загружаем приложение…",
  "boot.secureConnection": "Запускаем защищённое соединение…",
  "boot.authenticating": "Входим…",
  "boot.connectingServer": "Подключаемся к серверу…",
  "boot.syncingMessages": "Синхронизируем сообщения…",
  "boot.loading": "Загружаем Kavro Chat…",
  "boot.failed": "Не удалось запустить Kavro Chat",
  "boot.settingsMissing": "Настройки не загрузились: файла settings.js нет или в нём ошибка.",
  "boot.settingUnknown": "В settings.js указано «{name}», а такой настройки нет.",
  "boot.serverForgotten": "В settings.js больше не указан сервер чата. Ваши чаты на {host}.",
  "boot.matrixUnreachable": "Сервер чата недоступен",
  "boot.tooManySignIns": [
    "Сейчас входит слишком много людей. Повторим через {count} минуту.",
    "Сейчас входит слишком много людей. Повторим через {count} минуты.",
    "Сейчас входит слишком много людей. Повторим через {count} минут.",
  ],
  "boot.noNewAccounts": "Этот сервер не принимает новые аккаунты.",
  "boot.profileUnclear":
    "Серверы платформы сообщают о вашем профиле разное. Изменить его можно будет, когда данные совпадут.",
  "boot.platformUnreachable": "Платформа недоступна: имена, баланс и каналы не загружаются.",
  "boot.matrixUnreachableHint":
    "Проверьте подключение и попробуйте снова. Если не поможет, возможно, сервер временно не работает.",
  "boot.storageFull":
    "На устройстве закончилось место: новые сообщения не сохраняются. Освободите его или перезагрузите страницу, чтобы продолжить без сохранения.",
  "boot.nothingSaved":
    "На устройстве закончилось место: сообщения видны, но не сохраняются, пока вы его не освободите.",
  "boot.databasesLost":
    "Устройство закрыло хранилище этой страницы: пока вы её не перезагрузите, сообщения не приходят и не отправляются.",
  "boot.clearing": "Очистка…",
  "boot.clearCache": "Очистить кэш и повторить",
  "boot.withoutTor": "Запустить без Tor",

  "sync.offline": "Ждём сеть…",
  "sync.connecting": "Подключаемся…",
  "sync.catchingUp": "Обновляем…",
  "sync.upToDate": "Всё обновлено",
  "sync.connected": "Подключено",
  "sync.error": "Не удалось подключиться",

  "appBanner.subtitle": "В приложении удобнее",
  "appBanner.download": "Скачать",
  "appBanner.close": "Закрыть",

  "banner.androidTitle": "Kavro Chat есть и как приложение для Android",
  "banner.androidCta": "Скачать APK",
  "banner.androidDismiss": "Остаться в браузере",
};
