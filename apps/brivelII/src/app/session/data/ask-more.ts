// The app's own code has now been downloaded. If there is an early connection, it can download the files of the other
// tabs. If there is none, null says that the app will connect by itself.
if (globalThis.earlyConnection) {
  globalThis.earlyConnection.downloadOtherTabs().catch(() => undefined);
} else {
  globalThis.earlyConnection = null;
}

export {};
