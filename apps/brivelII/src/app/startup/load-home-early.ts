import { Environment } from '@common/environment';
import type { SignedIn } from '@common/wire/session';
import { comingWeeks, REACH } from '../events/data/reach';
import { type EarlyConnection, homePathPattern, socketEndpoint } from '../session/data/ahead';
import type { SocketRequest } from '../session/data/request-queue';
import { CLUB_DB } from '../session/data/store/club-database';
import { type Collection, StoreCollection, SyncTimeKey } from '../session/data/store/schema';
import type { Operation, OperationParameters, StoreRequest } from '../session/data/store/store-messages';
import { clubOfTab } from '../session/data/tab-club';
import type { SocketCommand, SocketEvent } from '../session/data/worker-socket';
import { preloadScript } from './cache-script';

/** The names of the files that home needs. The build inserts them. */
declare const files: {
  home: string[];
  /** The files of the other tabs. */
  tabs: string[];
  words: { en: string; es: string };
  allWords: { en: string[]; es: string[] };
  socketWorker: string;
  storeWorker: string;
};

declare global {
  interface Window {
    trustedTypes?: { createPolicy(name: string, rules: object): { createScriptURL(text: string): string } };
  }
}

const { home, tabs, words, allWords, socketWorker, storeWorker } = files;
const readStoredText = (key: string) => localStorage.getItem(`brivel.${key}`) ?? '';
const appScriptLink = document.querySelector<HTMLLinkElement>('link[rel=modulepreload]');
const language = (readStoredText('language') || navigator.language).startsWith('es') ? 'es' : 'en';

// If somebody is signed in on this device, all files of home are downloaded at once. Meanwhile, the connection to the
// server is opened.
if (
  homePathPattern.test(location.pathname) &&
  readStoredText('userHash') &&
  window.Worker &&
  window.top === window.self
) {
  // This happens at once. If the app's code is already on the device, the app starts so soon that it would otherwise
  // open a second connection.
  try {
    if (globalThis.earlyConnection !== null) {
      globalThis.earlyConnection = connectToServer();
    }
  } catch {
    // The app then opens the connection by itself.
  }
  // Formatting the first date takes long on a slow phone. So it is done now, while the phone waits for the code.
  setTimeout(() => new Intl.DateTimeFormat('en-US', { timeZone: 'Europe/London' }).format());
  const bringHome = () => {
    for (const href of [...home, words[language]]) {
      document.head.append(Object.assign(document.createElement('link'), { rel: 'modulepreload', href }));
    }
  };
  // The app's own code is downloaded first, so that it can start while the rest is still coming.
  if (!appScriptLink || performance.getEntriesByName(appScriptLink.href).length) {
    bringHome();
  } else {
    appScriptLink.onload = appScriptLink.onerror = bringHome;
  }
}

type EarlyStore = NonNullable<EarlyConnection['store']>;

function connectToServer(): EarlyConnection {
  const policy = window.trustedTypes?.createPolicy('ahead', { createScriptURL: (file: string) => file });
  const start = (file: string, name: string) =>
    new Worker(policy?.createScriptURL(file) ?? file, { type: 'module', name });
  const worker = start(socketWorker, 'socket-worker');
  const uuid = crypto.randomUUID();
  const [userId, userHash] = [readStoredText('userAccountId'), readStoredText('userHash')];
  const club = clubOfTab(userId) ?? readStoredText('lastClubCode');
  const order = { id: 0, ...socketEndpoint(Environment.websocketHost, userHash, { ci: '0', userId, uuid }) };
  const events: SocketEvent[] = [];
  const questions: SocketRequest[] = [];
  const tell = (order: SocketCommand) => worker.postMessage(order);
  const ask = (fields: Omit<SocketRequest, 'metadata'> & { method: string }, after?: string[]) => {
    const question = { club, ...fields, metadata: { uuid: crypto.randomUUID() } };
    questions.push(question);
    const sender = { userAccountId: Number(userId), userHash, appId: Environment.APP_ID };
    tell({ id: 0, text: JSON.stringify({ ...sender, ...question, mkII: true, isPlatform: 'web' }), after });
  };
  worker.onmessage = ({ data }: MessageEvent<SocketEvent>) => events.push(data);
  worker.onerror = () => (globalThis.earlyConnection = undefined);
  tell(order);
  const person = waitForMessage(worker, 'r_initUser');
  ask({ method: 'initUser' });
  const store: EarlyStore = { worker: start(storeWorker, 'store-worker'), calls: [], messages: [] };
  store.worker.onerror = () => delete globalThis.earlyConnection?.store;
  const hear = ({ data }: MessageEvent) => store.messages.push(data);
  store.worker.onmessage = hear;
  // If the person has used this club on the device before, its teams and events are stored there.
  const asked = isFirstVisit(club).then(async (isNew) => {
    // The app may have taken over the store already.
    if (!isNew) return store.worker.onmessage === hear ? readHomeData(store, club) : undefined;

    ask({ method: 'getContactLabels' });
    // The long answer would delay the code of home, so the request waits for these files. The answer then arrives while
    // home is being rendered.
    ask({ method: 'syncEvents', syncTimestamp: Date.now() - REACH }, [appScriptLink?.href ?? '', ...home]);
    const allEvents = waitForMessage(worker, 'r_syncEvents');
    const { responseData } = JSON.parse(await person) as { responseData?: SignedIn };
    const addressBookId = responseData?.dravoVouchers.find((one) => one.club === club)?.addressBookId;
    if (addressBookId) {
      ask({ method: 'getContacts', addressBookId, userAccountIds: [Number(userId)] });
    }
    await allEvents;
  });
  return {
    worker,
    uuid,
    openCommand: order,
    events,
    requests: questions,
    store,
    downloadOtherTabs: async () => {
      await asked;
      // The connection isn't needed while home is being rendered, so these files are downloaded then.
      for (const file of [...tabs, ...allWords[language]]) {
        await preloadScript(file, 'low');
      }
    },
  };
}

/**
 * Reads the data of home from the device. The calls are those of the app and in the same order, so that the app can use
 * the answers.
 */
function readHomeData({ worker, calls }: EarlyStore, club: string): void {
  const ask = <M extends Operation>(method: M, parameters: OperationParameters<M>) => {
    const call: StoreRequest = { method, uuid: crypto.randomUUID(), parameters };
    calls.push(call);
    worker.postMessage(call);
  };
  const read = (inClub: string, ...names: Collection[]) => {
    for (const collectionName of names) {
      ask('getCollectionData', { collectionName, club: inClub, stripNested: false });
    }
  };
  const { PERSISTED_WEB_SOCKETS, USER, CLUBS, EVENT_FIXTURES, CONTACTS, CONTACT_LABELS } = StoreCollection;
  ask('readAhead', { club });
  ask('initMasterDB', { rememberUser: true });
  read('', PERSISTED_WEB_SOCKETS, USER, CLUBS);
  ask('loadClubDataBase', { club, reload: false });
  ask('getSyncTime', { name: SyncTimeKey.contactLabelsSyncTime, club });
  read(club, CONTACT_LABELS);
  ask('getCollectionRowPk', { collectionName: CONTACTS, club, key: Number(readStoredText('userAccountId')) });
  ask('getRowsBetween', { collectionName: EVENT_FIXTURES, club, field: 'startDate', ...comingWeeks() });
}

/** Whether the device has no data of this club yet. Returns false if the browser doesn't list its databases. */
async function isFirstVisit(club: string): Promise<boolean> {
  try {
    return !(await indexedDB.databases()).some(({ name }) => name === CLUB_DB + club);
  } catch {
    return false;
  }
}

function waitForMessage(worker: Worker, method: string): Promise<string> {
  return new Promise((resolve) => {
    const listen = ({ data }: MessageEvent<SocketEvent>) => {
      const text = 'text' in data ? data.text : 'part' in data && 'frame' in data.part ? data.part.frame : '';
      if (!text.includes(method)) return;
      worker.removeEventListener('message', listen);
      resolve(text);
    };
    worker.addEventListener('message', listen);
  });
}
