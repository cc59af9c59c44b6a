import { firstPageVisible } from './ahead';

// The app's own code has now been downloaded. If there is an early connection, it downloads the files of the other tabs as
// soon as home is visible. If there is none, null says that the app will connect by itself.
if (globalThis.earlyConnection) {
  const { downloadOtherTabs } = globalThis.earlyConnection;
  void firstPageVisible.then(downloadOtherTabs).catch(() => undefined);
} else {
  globalThis.earlyConnection = null;
}
