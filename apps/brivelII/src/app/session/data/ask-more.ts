// The app's own code has been downloaded now. If there is an early connection, its code now downloads the files of the
// other tabs. If there is none, it must not be opened any more, because the app connects by itself.
if (globalThis.earlyConnection) {
  globalThis.earlyConnection.downloadOtherTabs().catch(() => undefined);
} else {
  globalThis.earlyConnection = null;
}

export {};
