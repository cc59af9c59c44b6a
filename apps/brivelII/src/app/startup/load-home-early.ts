import { CALENDAR_PAST_MS, comingWeeksRange } from '@app/events/data/calendar-range';
import { Environment } from '@common/environment';
import type { SignedIn } from '@common/wire/session';
import { type EarlyConnection, homePathPattern, socketEndpoint } from '../session/data/ahead';
import type { SocketRequest } from '../session/data/request-queue';
import { CLUB_DB } from '../session/data/store/club-database';
import { beforeSafariFreezesPage, endUntilReturn } from '../session/data/store/safari-freeze';
import { type Collection, StoreCollection, SyncTimeKey } from '../session/data/store/schema';
import type { Operation, OperationParameters, StoreRequest } from '../session/data/store/store-messages';
import { clubOfTab } from '../session/data/tab-club';
import type { FilesToLoad, SocketCommand, SocketEvent } from '../session/data/worker-socket';
import { preloadScript, rememberDownload } from './cache-script';

/** The names of scripts. `tools/bundle.js` inserts them when it builds the app. */
declare const files: {
  /** The files of home. The largest one is the last. */
  home: string[];
  /** The length of the largest file of home. */
  largestLength: number;
  /** The length of the app's own code. */
  appLength: number;
  /** The files of the other tabs. */
  tabs: string[];
  /** The texts of home in each language. */
  words: { en: string; es: string };
  /** The texts of the whole app in each language. */
  allWords: { en: string[]; es: string[] };
  socketWorker: string;
  storeWorker: string;
};

declare global {
  interface Window {
    trustedTypes?: { createPolicy(name: string, rules: object): { createScriptURL(text: string): string } };
  }
}

// The build replaces each mention of `files` with all names, so it is only mentioned here.
const {
  home: homeFiles,
  largestLength,
  appLength,
  tabs: tabFiles,
  words: homeTextFiles,
  allWords: allTextFiles,
  socketWorker: socketWorkerFile,
  storeWorker: storeWorkerFile,
} = files;
const readStoredText = (key: string) => localStorage.getItem(`brivel.${key}`) ?? '';
const appScriptLink = document.querySelector<HTMLLinkElement>('link[rel=modulepreload]');
const isSpanish = (readStoredText('language') || navigator.language).startsWith('es');
const language = isSpanish ? 'es' : 'en';

// This file is a small script of its own, which runs while the app's code is still being downloaded. If somebody is signed
// in on this device and opens home, it downloads all files of home at once, and connects to the server in the meantime.
const isHome = homePathPattern.test(location.pathname);
const isSignedIn = !!readStoredText('userHash');
const isInFrame = window.top !== window.self;
if (isHome && isSignedIn && window.Worker && !isInFrame) {
  // The connection comes first. If the app's code is already on the device, the app starts so soon that it would
  // otherwise open a second one.
  connectEarly();
  // Formatting the first date takes long on a slow phone. So it is done now, while the phone waits for the code.
  setTimeout(() => new Intl.DateTimeFormat('en-US', { timeZone: 'Europe/London' }).format());
  downloadHomeAfterApp();
}

function connectEarly(): void {
  const hasAppStarted = globalThis.earlyConnection === null;
  if (hasAppStarted) return;

  try {
    globalThis.earlyConnection = connectToServer();
  } catch {
    // Without an early connection, the app opens one by itself.
  }
}

/** Downloads the files of home as soon as the app's own code is there, so that the app can start in the meantime. */
function downloadHomeAfterApp(): void {
  const isAppDownloaded = !appScriptLink || performance.getEntriesByName(appScriptLink.href).length > 0;
  if (isAppDownloaded) {
    downloadHome();
  } else {
    appScriptLink.onload = downloadHome;
    appScriptLink.onerror = downloadHome;
  }
}

function downloadHome(): void {
  for (const file of [...homeFiles, homeTextFiles[language]]) {
    const link = document.createElement('link');
    Object.assign(link, { rel: 'modulepreload', href: file });
    const download = new Promise<boolean>((resolve) => {
      link.onload = () => resolve(true);
      link.onerror = () => resolve(false);
    });
    void rememberDownload(link.href, download);
    document.head.append(link);
  }
}

type EarlyStore = NonNullable<EarlyConnection['store']>;
type EarlyRequest = Omit<SocketRequest, 'metadata'> & { method: string };
/** Sends a request. With `after`, it waits until these files have been downloaded. */
type SendRequest = (request: EarlyRequest, after?: FilesToLoad) => void;

interface OpenConnection {
  worker: Worker;
  club: string;
  userId: string;
  /** The text of the server's reply with the signed-in person. */
  userReply: Promise<string>;
  sendRequest: SendRequest;
}

/** Opens the connection to the server and the data on the device, and requests the data of home. */
function connectToServer(): EarlyConnection {
  const startWorker = createWorkerStarter();
  const worker = startWorker(socketWorkerFile, 'socket-worker');
  const uuid = crypto.randomUUID();
  const userId = readStoredText('userAccountId');
  const userHash = readStoredText('userHash');
  const club = clubOfTab(userId) ?? readStoredText('lastClubCode');
  const endpoint = socketEndpoint(Environment.websocketHost, userHash, {
    connectionNumber: 0,
    userId,
    uuid,
  });
  const openCommand = { id: 0, ...endpoint };
  const events: SocketEvent[] = [];
  const requests: SocketRequest[] = [];
  const sendCommand = (command: SocketCommand) => worker.postMessage(command);
  const sendRequest: SendRequest = (request, after) => {
    const completeRequest = { club, ...request, metadata: { uuid: crypto.randomUUID() } };
    requests.push(completeRequest);
    const sender = { userAccountId: Number(userId), userHash, appId: Environment.APP_ID };
    const text = JSON.stringify({ ...sender, ...completeRequest, mkII: true, isPlatform: 'web' });
    sendCommand({ id: 0, text, filesToLoadFirst: after });
  };
  worker.onmessage = ({ data }: MessageEvent<SocketEvent>) => events.push(data);
  worker.onerror = () => {
    globalThis.earlyConnection = undefined;
  };
  sendCommand(openCommand);
  const userReply = waitForMessage(worker, 'r_initUser');
  sendRequest({ method: 'initUser' });

  const store: EarlyStore = { worker: startWorker(storeWorkerFile, 'store-worker'), calls: [], messages: [] };
  store.worker.onerror = () => {
    delete globalThis.earlyConnection?.store;
  };
  const collectMessage = ({ data }: MessageEvent) => store.messages.push(data);
  store.worker.onmessage = collectMessage;
  const hasAppTakenOverStore = () => store.worker.onmessage !== collectMessage;
  beforeSafariFreezesPage(() => {
    if (!hasAppTakenOverStore()) {
      endUntilReturn(store.worker);
    }
  });
  const requestHomeData = async () => {
    const isFirst = await isFirstVisit(club);
    if (isFirst) {
      // The styles in `index.html` load the app's font later then.
      document.documentElement.classList.add('first-visit');
      await requestClubData({ worker, club, userId, userReply, sendRequest });
    } else if (!hasAppTakenOverStore()) {
      // The person has used this club on the device before, so its teams and events are stored there.
      readHomeData(store, club);
    }
  };
  const homeDataRequested = requestHomeData();
  return {
    worker,
    uuid,
    openCommand,
    events,
    requests,
    store,
    downloadOtherTabs: async () => {
      // On a slow connection, these files would delay the data of home.
      await homeDataRequested;
      for (const file of [...tabFiles, ...allTextFiles[language]]) {
        await preloadScript(file, 'low');
      }
    },
  };
}

/** Browsers with Trusted Types start workers only if a policy allows their addresses. Each policy is created only once. */
function createWorkerStarter(): (file: string, name: string) => Worker {
  const policy = window.trustedTypes?.createPolicy('ahead', { createScriptURL: (file: string) => file });
  return (file, name) => {
    const allowedUrl = policy?.createScriptURL(file) ?? file;
    return new Worker(allowedUrl, { type: 'module', name });
  };
}

/** Requests the teams and events of a club that is new on this device. */
async function requestClubData(connection: OpenConnection): Promise<void> {
  const { worker, club, userId, userReply, sendRequest } = connection;
  sendRequest({ method: 'getContactLabels' });
  // The long reply would delay the code of home, so the request waits for these files. The reply then arrives while home
  // is being rendered.
  const filesBeforeReply = {
    appFile: appScriptLink?.href ?? '',
    appLength,
    largestFile: homeFiles.at(-1) ?? '',
    largestLength,
    otherFiles: [homeTextFiles[language], ...homeFiles.slice(0, -1)],
  };
  sendRequest({ method: 'syncEvents', syncTimestamp: Date.now() - CALENDAR_PAST_MS }, filesBeforeReply);
  const eventsReply = waitForMessage(worker, 'r_syncEvents');
  const { responseData } = JSON.parse(await userReply) as { responseData?: SignedIn };
  const currentClub = responseData?.dravoVouchers.find((voucher) => voucher.club === club);
  if (currentClub?.addressBookId) {
    const { addressBookId } = currentClub;
    sendRequest({ method: 'getContacts', addressBookId, userAccountIds: [Number(userId)] });
  }
  await eventsReply;
}

/**
 * Reads the data of home from the device. The app later makes the same calls in the same order, and gets the answers to
 * these.
 */
function readHomeData({ worker, calls }: EarlyStore, club: string): void {
  const callStore = <M extends Operation>(method: M, parameters: OperationParameters<M>) => {
    const call: StoreRequest = { method, uuid: crypto.randomUUID(), parameters };
    calls.push(call);
    worker.postMessage(call);
  };
  const readCollection = (collectionName: Collection, clubOfCollection: string) =>
    callStore('getCollectionData', { collectionName, club: clubOfCollection, stripNested: false });

  const { PERSISTED_WEB_SOCKETS, USER, CLUBS, EVENT_FIXTURES, CONTACTS, CONTACT_LABELS } = StoreCollection;
  callStore('readAhead', { club });
  callStore('initMasterDB', { rememberUser: true });
  // The next three collections don't belong to a club.
  readCollection(PERSISTED_WEB_SOCKETS, '');
  readCollection(USER, '');
  readCollection(CLUBS, '');
  callStore('loadClubDataBase', { club, reload: false });
  callStore('getSyncTime', { name: SyncTimeKey.contactLabelsSyncTime, club });
  readCollection(CONTACT_LABELS, club);
  const userAccountId = Number(readStoredText('userAccountId'));
  callStore('getCollectionRowPk', { collectionName: CONTACTS, club, key: userAccountId });
  const nextWeeks = { field: 'startDate', ...comingWeeksRange() };
  callStore('getRowsBetween', { collectionName: EVENT_FIXTURES, club, ...nextWeeks });
}

/** Whether the device has no data of this club yet. Returns false if the browser doesn't list its databases. */
async function isFirstVisit(club: string): Promise<boolean> {
  try {
    const databases = await indexedDB.databases();
    return !databases.some(({ name }) => name === CLUB_DB + club);
  } catch {
    return false;
  }
}

/** Waits for a message of the server that contains this text, and returns the whole message. */
function waitForMessage(worker: Worker, searchedText: string): Promise<string> {
  return new Promise((resolve) => {
    const checkMessage = ({ data }: MessageEvent<SocketEvent>) => {
      const message = textOfEvent(data);
      if (message.includes(searchedText)) {
        worker.removeEventListener('message', checkMessage);
        resolve(message);
      }
    };
    worker.addEventListener('message', checkMessage);
  });
}

/** The text of a message. A large message has several parts, and only the first one contains text. */
function textOfEvent(event: SocketEvent): string {
  if ('text' in event) return event.text;
  if ('part' in event && 'frame' in event.part) return event.part.frame;
  return '';
}
