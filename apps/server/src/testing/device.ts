import { provideHttpClient } from '@angular/common/http';
import { TestBed } from '@angular/core/testing';
import { AREA_SLOTS } from '@app/area-slots';
import { DateTimeService } from '@app/platform/data/date-time.service';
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
import { RequestDispatcher } from '../request-dispatcher';
import { clubRecordForMembers } from '../session/clubs';
import { World } from '../world';

interface Options {
  world?: World;
  store?: StoreWorkerAdapterService;
}

/** Ends the app that is running on a device. */
const ended = new WeakMap<StoreWorkerAdapterService, () => void>();

/**
 * Signs in to a local server within this process, for tests of services. With the `store` of an earlier call, the app
 * starts again on the same device.
 */
export async function signIn(
  name: string,
  { world = new World({ alwaysThursday: true }), store }: Options = {},
) {
  const account = world.personNamed(name);
  const { userAccountId } = account;
  const dispatcher = new RequestDispatcher(world);
  const pushed = new Subject<Frame>();
  const online = new BehaviorSubject(true);
  /** The connection of this device. The server sends it no pushes about its own requests. */
  const here = { userId: userAccountId };
  // End the app that was running on this device before. Other devices continue.
  if (store) {
    ended.get(store)?.();
  }
  let isRunning = true;
  const toOthers = world.sendPush;
  world.sendPush = (push) => {
    toOthers(push);
    const { method, club: code, data, userIds, excludedConnection } = push;
    const isReached = isRunning && online.value && excludedConnection !== here;
    if (isReached && (!userIds || userIds.includes(userAccountId))) {
      pushed.next({ method: `b_${method}`, club: code, broadcastData: JSON.parse(JSON.stringify(data)) });
    }
  };
  const toasts = vi.fn(async () => undefined);

  const clubs = new ClubService();
  const user = new BehaviorSubject({
    ...account,
    userHash: world.sharedCredentialOf(userAccountId),
  } as CurrentUser);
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
    updateClub: (record: ClubRecord, code: string) =>
      clubs.nextAllClubs(
        clubs.getClubs().map((known) => (known.club === code ? record : known)),
        code,
      ),
    getFreshUserDetails: vi.fn(async () => undefined),
    reinit: vi.fn(),
    login: vi.fn(),
    logout: vi.fn(),
  };
  const connection = {
    uuid: 'this device',
    persistedQueue: new BehaviorSubject([]),
    completedInBackground: new Subject(),
    clubsOfRefusedRequests: new Subject<string>(),
    request: (method: string, fields: object, options: RequestOptions = {}) => {
      const answer = connection.ask(method, fields, options);
      const { timeLimit } = options;
      if (!timeLimit) return answer;
      const late = new Promise<never>((_, fail) => {
        setTimeout(() => fail(new RequestError('No answer', 'late')), timeLimit);
      });
      return Promise.race([answer, late]);
    },
    ask: async (method: string, fields: object, { club: named, uuid }: RequestOptions): Promise<unknown> => {
      const { club: current } = clubs.getCurrentClub();
      const code = named ?? current;
      const envelope = { club: code, ...fields, method, metadata: { uuid: uuid ?? crypto.randomUUID() } };
      const asked = JSON.parse(JSON.stringify(envelope));
      let text: string | undefined;
      // Like the real connection, this repeats a request once if it gets no answer.
      let unanswered = 0;
      while (!text) {
        await firstValueFrom(online.pipe(filter(Boolean)));
        const answer = await dispatcher.answer(asked, here);
        if (online.value) {
          text = answer;
        }
        if (answer) continue;
        await new Promise((later) => setTimeout(later, 10_000));
        if (++unanswered > 1) throw new RequestError('No answer', 'late');
      }
      const { responseType, responseMessage, responseData } = JSON.parse(text) as Frame;
      if (responseType === 'error') {
        connection.clubsOfRefusedRequests.next(code);
        throw new RequestError(responseMessage, 'refused', responseData);
      }
      if (!named && code !== clubs.getCurrentClub().club)
        throw new RequestError('The club was changed', 'club');
      return responseData;
    },
    push: (method: string, fields: object, options?: RequestOptions) => {
      connection.request(method, fields, options).catch(() => undefined);
    },
    pushes: (method: string, { everyClub = false } = {}) =>
      pushed.pipe(
        filter(({ method: name }) => name === `b_${method}`),
        filter(({ club: code }) => everyClub || code === clubs.getCurrentClub().club),
        map(({ broadcastData }) => broadcastData),
      ),
    socketConnected: online.pipe(map((isOnline) => (isOnline ? 'isOpenWs' : 'isClosedWs'))),
    reconnected: online.pipe(skip(1), filter(Boolean)),
    superConnectCheck: () => online,
    get connected() {
      return online.value ? 'isOpenWs' : 'isClosedWs';
    },
  };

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
          presentError: (_what: string, ...said: []) => toasts(...said),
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
  if (store) {
    TestBed.overrideProvider(StoreWorkerAdapterService, { useValue: store });
  }
  const kept = TestBed.inject(StoreWorkerAdapterService);
  if (!store) {
    await kept.initMasterDB(false);
  }
  ended.set(kept, () => (isRunning = false));
  clubs.beforeClubChange.subscribe(({ club }) => void kept.loadClubDataBase(club));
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
    trouble: dispatcher.trouble.bind(dispatcher),
    store: kept,
    /** Disconnects the device, or connects it again. */
    setOnline: (isOnline: boolean) => online.next(isOnline),
  };
}
