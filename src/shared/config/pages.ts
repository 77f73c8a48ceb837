/** The names of the routes. */
export const AppPages = {
  appearance: "AppearancePage",
  chat: "ChatPage",
  download: "DownloadPage",
  invite: "InvitePage",
  joinRoom: "JoinRoomPage",
  login: "LoginPage",
  profile: "ProfilePage",
  profileEdit: "ProfileEditPage",
  register: "RegisterPage",
  welcome: "WelcomePage",
} as const;
