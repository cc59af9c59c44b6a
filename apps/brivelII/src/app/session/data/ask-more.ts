// By now, the app's own code has been downloaded. If there is an early connection, it now downloads further files. If
// there is none, it is too late to open one, because the app connects by itself.
if (globalThis.earlyConnection) {
  globalThis.earlyConnection.downloadOtherTabs().catch(() => undefined);
} else {
  globalThis.earlyConnection = null;
}

export {};
