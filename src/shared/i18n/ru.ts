export const ru: Record<string, string> = {
  "titleBar.appName": "Kavro Chat",
  "date.today": "Сегодня",
  "date.yesterday": "Вчера",
  "boot.loading": "Загрузка Kavro Chat…",
  "boot.loadingScripts": "Загрузка скриптов…",
  "boot.secureConnection": "Запуск защищённого соединения…",
  "boot.authenticating": "Вход…",
  "boot.connectingServer": "Подключение к серверу…",
  "boot.syncingMessages": "Синхронизация сообщений…",
  "boot.failed": "Не удалось запустить Kavro Chat",
  "boot.matrixUnreachable": "Сервер чата недоступен",
  "boot.matrixUnreachableHint":
    "Проверьте подключение и попробуйте снова. Если не поможет, возможно, сервер временно не работает.",
  "boot.retry": "Повторить",
  "boot.clearCache": "Очистить кэш и повторить",
  "boot.clearing": "Очистка…",
  "invite.malformed": "Неверная ссылка-приглашение",
};
