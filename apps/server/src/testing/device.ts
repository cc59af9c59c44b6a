import { provideHttpClient } from '@angular/common/http';
import { TestBed } from '@angular/core/testing';
import { AREA_SLOTS } from '@app/area-slots';
import { DateTimeService } from '@app/platform/data/date-time.service';
// A test with a fake clock can't wait until the app loads this by itself.
import '@app/platform/data/overlay-controllers';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { memberInCurrentClub } from '@app/session/data/member-in-current-club';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, type RequestOptions, WebsocketService } from '@app/session/data/websocket.service';
import { FeedbackService } from '@app/shared/data/feedback.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { Frame } from '@common/wire/wire';
import { provideIonicAngular } from '@ionic/angular/provide';
import { TranslateService } from '@ngx-translate/core';
import { BehaviorSubject, filter, firstValueFrom, map, skip, Subject } from 'rxjs';
import { vi } from 'vitest';
import { RequestDispatcher, type SignedInUser } from '../request-dispatcher';
import { clubRecordForMembers } from '../session/clubs';
import { World } from '../world';

interface Options {
  world?: World;
  store?: StoreWorkerAdapterService;
}

/** The functions that end the app on a device. The key is the stored data of the device. */
const endAppFunctions = new WeakMap<StoreWorkerAdapterService, () => void>();

/**
 * Signs in to a local server within this process, for tests of services. To start the app again on the same device,
 * pass the `store` that an earlier call has returned.
 */
export async function signIn(
  name: string,
  { world = new World({ alwaysThursday: true }), store: previousStore }: Options = {},
) {
  const account = world.personNamed(name);
  const { userAccountId } = account;
  const dispatcher = new RequestDispatcher(world);
  const online = new BehaviorSubject(true);
  /** The connection of this device. The server sends it no pushes about its own requests. */
  const ownConnection: SignedInUser = { userId: userAccountId };
  // If the app is still running on this device, end it. The app on other devices continues.
  if (previousStore) {
    endAppFunctions.get(previousStore)?.();
  }
  const { pushed, endApp } = receivePushes(world, ownConnection, online);
  const toasts = vi.fn(async () => undefined);

  const clubs = new ClubService();
  const user = new BehaviorSubject({
    ...account,
    userHash: world.sharedCredentialOf(userAccountId),
  } as CurrentUser);
  const session = fakeUserAccountService(clubs, user);
  const connection = fakeWebsocketService(dispatcher, clubs, { ownConnection, online, pushed });
  provideFakes({ clubs, session, connection, toasts });
  if (previousStore) {
    TestBed.overrideProvider(StoreWorkerAdapterService, { useValue: previousStore });
  }
  const store = TestBed.inject(StoreWorkerAdapterService);
  if (!previousStore) {
    await store.initMasterDB(false);
  }
  endAppFunctions.set(store, endApp);
  clubs.beforeClubChange.subscribe(({ club }) => void store.loadClubDataBase(club));
  const dates = TestBed.inject(DateTimeService);
  clubs.currentClub.subscribe(({ timezone }) => dates.setTimeZone(timezone));
  return {
    world,
    userAccountId,
    user,
    toasts,
    /** Opens a club, as if the person had chosen it. */
    enter: (code: string) => clubs.nextAllClubs(world.clubsOf(userAccountId).map(clubRecordForMembers), code),
    /** The requests that the server has received, or only those of one method. */
    asked: (method?: string) => dispatcher.received.filter((request) => !method || request.method === method),
    trouble: dispatcher.addTrouble.bind(dispatcher),
    store,
    /** Disconnects the device, or connects it again. */
    setOnline: (isOnline: boolean) => online.next(isOnline),
  };
}

/** The server sends a push under another name than that of the request. */
const pushName = (method: string) => `b_${method}`;

/** Receives the pushes for this device until the app ends there. */
function receivePushes(world: World, ownConnection: SignedInUser, online: BehaviorSubject<boolean>) {
  const { userId } = ownConnection;
  const pushed = new Subject<Frame>();
  let isRunning = true;
  const sendToOtherDevices = world.sendPush;
  world.sendPush = (push) => {
    sendToOtherDevices(push);
    const { method, club, data, userIds, originConnection } = push;
    const isConnected = isRunning && online.value && originConnection !== ownConnection;
    const isForUser = !userIds || userIds.includes(userId);
    if (isConnected && isForUser) {
      pushed.next({ method: pushName(method), club, broadcastData: JSON.parse(JSON.stringify(data)) });
    }
  };
  const endApp = () => {
    isRunning = false;
  };
  return { pushed, endApp };
}

function fakeUserAccountService(clubs: ClubService, user: BehaviorSubject<CurrentUser>) {
  const { userAccountId } = user.value;
  const session = {
    clubService: clubs,
    currentUser: user,
    member: memberInCurrentClub(user, clubs.currentClub),
    lastActive: 30,
    rememberMe: true,
    getCurrentUser: () => user.value,
    isSupportUser: () => false,
    processContactIsMe: (contacts: Contact[]) => contacts.forEach(session.updateContactIsMe),
    updateContactIsMe: (contact: Contact) => {
      if (contact.userAccountId === userAccountId) {
        user.next({ ...user.value, ...contact });
      }
    },
    updateCheckedProfile: (contact: Contact) => session.updateContactIsMe(contact),
    updateWithNewPortrait: (contact: Contact) => session.updateContactIsMe(contact),
    updateClub: (record: ClubRecord, code: string) =>
      clubs.nextAllClubs(
        clubs.getClubs().map((club) => (club.club === code ? record : club)),
        code,
      ),
    getFreshUserDetails: vi.fn(async () => undefined),
    setCurrentClubByCode: vi.fn(async () => undefined),
    reinit: vi.fn(),
    login: vi.fn(),
    loginOnThisPage: vi.fn(),
    logout: vi.fn(),
    logoutSilently: vi.fn(),
  };
  return session;
}

const RETRY_DELAY_MS = 10_000;

interface DeviceConnection {
  ownConnection: SignedInUser;
  online: BehaviorSubject<boolean>;
  pushed: Subject<Frame>;
}

/** Sends the app’s requests to the server in this process, instead of through a websocket. */
function fakeWebsocketService(
  dispatcher: RequestDispatcher,
  clubs: ClubService,
  { ownConnection, online, pushed }: DeviceConnection,
) {
  const connection = {
    uuid: 'this device',
    persistedQueue: new BehaviorSubject([]),
    completedInBackground: new Subject(),
    clubsOfRefusedRequests: new Subject<string>(),
    request: (method: string, fields: object, options: RequestOptions = {}) => {
      const answer = connection.ask(method, fields, options);
      const { timeLimit } = options;
      if (!timeLimit) return answer;

      const timeout = new Promise<never>((_, reject) => {
        setTimeout(() => reject(new RequestError('No answer', 'late')), timeLimit);
      });
      return Promise.race([answer, timeout]);
    },
    ask: async (method: string, fields: object, options: RequestOptions): Promise<unknown> => {
      const club = options.club ?? clubs.getCurrentClub().club;
      const metadata = { uuid: options.uuid ?? crypto.randomUUID() };
      const request = JSON.parse(JSON.stringify({ club, ...fields, method, metadata }));
      let text: string | undefined;
      // Like the real connection, this repeats a request once if it gets no answer.
      let unansweredCount = 0;
      while (!text) {
        await firstValueFrom(online.pipe(filter(Boolean)));
        const answer = await dispatcher.answer(request, ownConnection);
        if (online.value) {
          text = answer;
        }
        if (answer) continue;

        await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS));
        unansweredCount++;
        if (unansweredCount > 1) throw new RequestError('No answer', 'late');
      }
      const { responseType, responseMessage, responseData } = JSON.parse(text) as Frame;
      if (responseType === 'error') {
        connection.clubsOfRefusedRequests.next(club);
        throw new RequestError(responseMessage, 'refused', responseData);
      }

      const isForCurrentClub = !options.club;
      const isClubChanged = club !== clubs.getCurrentClub().club;
      if (isForCurrentClub && isClubChanged) throw new RequestError('The club was changed', 'club');
      return responseData;
    },
    push: (method: string, fields: object, options?: RequestOptions) => {
      connection.request(method, fields, options).catch(() => undefined);
    },
    pushes: (method: string, { everyClub = false } = {}) =>
      pushed.pipe(
        filter((frame) => frame.method === pushName(method)),
        filter((frame) => everyClub || frame.club === clubs.getCurrentClub().club),
        map(({ broadcastData }) => broadcastData),
      ),
    socketConnected: online.pipe(map((isOnline) => (isOnline ? 'isOpenWs' : 'isClosedWs'))),
    reconnected: online.pipe(skip(1), filter(Boolean)),
    superConnectCheck: () => online,
    get connected() {
      return online.value ? 'isOpenWs' : 'isClosedWs';
    },
  };
  return connection;
}

/** Provides these objects and some empty functions in place of the real services. */
function provideFakes({
  clubs,
  session,
  connection,
  toasts,
}: {
  clubs: ClubService;
  session: object;
  connection: object;
  toasts: (...args: []) => Promise<undefined>;
}): void {
  TestBed.resetTestingModule();
  TestBed.configureTestingModule({
    providers: [
      provideHttpClient(),
      provideIonicAngular(),
      { provide: AREA_SLOTS, useValue: [] },
      { provide: ResolutionService, useValue: { isMobileResolution: true } },
      { provide: ClubService, useValue: clubs },
      { provide: UserAccountService, useValue: session },
      { provide: WebsocketService, useValue: connection },
      {
        provide: ToastService,
        useValue: {
          presentToast: toasts,
          presentAtBottom: toasts,
          presentToastWithOptions: toasts,
          presentTimedToast: toasts,
          presentError: (_fallbackMessage: string, ...details: []) => toasts(...details),
          dismiss: vi.fn(),
        },
      },
      { provide: UserActionService, useValue: { record: vi.fn(), recordOnce: vi.fn() } },
      { provide: ModalService, useValue: { open: vi.fn(async () => undefined) } },
      { provide: FeedbackService, useValue: { sendFeedback: vi.fn() } },
      {
        provide: TranslateService,
        useValue: { instant: (key: string) => key, currentLang: () => 'en', getTranslations: () => ({}) },
      },
    ],
  });
}
