import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import type { Branding } from '@common/wire/club';
import type { ClubRecord, Consent } from '@common/wire/session';
import type { Method, Reply, Request } from '@common/wire/wire';
import { mergeClubRecord } from './club-record';
import { ClubService } from './club.service';
import { StoreCollection, SyncTimeKey } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { RequestError, WebsocketService } from './websocket.service';

/** For this many milliseconds, a club's record isn't requested again. */
const RECORD_CACHE_MS = 2000;

/** Where the person sees whether saving worked. `nowhere` is for changes that they didn't ask for. */
export type ToastPlace = 'above' | 'below' | 'nowhere';

export type ClubChange = (latest: ClubRecord) => Partial<ClubRecord> | undefined;

/**
 * Loads and saves the records of clubs and the consents of members. Other services call it through
 * `UserAccountService`.
 */
@Injectable({ providedIn: 'root' })
export class ClubRecordsService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  private lastChange: Promise<unknown> = Promise.resolve();
  private readonly cachedRecords = new Map<
    string,
    { requestedAt: number; record: Promise<ClubRecord | false> }
  >();

  constructor() {
    this.socket.pushes('clubChanged').subscribe(() => {
      const { club } = this.clubs.getCurrentClub();
      if (club) {
        void this.getLatestDravoVoucher(club, { forceReload: true, hideError: true });
      }
    });
  }

  /** Loads a club's record. With `forceReload`, it ignores the cached record. With `hideError`, it shows no error. */
  getLatestDravoVoucher(
    club: string,
    { forceReload = false, hideError = false } = {},
  ): Promise<ClubRecord | false> {
    const known = this.cachedRecords.get(club);
    if (known && !forceReload && Date.now() - known.requestedAt < RECORD_CACHE_MS) return known.record;
    const record = this.loadClubRecord(club, hideError);
    this.cachedRecords.set(club, { requestedAt: Date.now(), record });
    return record;
  }

  /**
   * Changes a part of a nested record, such as one registration setting. A nested record is always sent as a whole, so
   * `change` gets the club's latest record, and returns the fields to save or undefined. Returns the club's record, or
   * false if it couldn't be loaded or saved.
   */
  editClub(club: string, change: ClubChange, toastPlace: ToastPlace = 'above'): Promise<ClubRecord | false> {
    const done = this.lastChange.then(async () => {
      const latest = await this.loadClubRecord(club, toastPlace === 'nowhere');
      const changes = latest && change(latest);
      if (!latest || !changes) return latest;

      const names = Object.keys(changes) as (keyof ClubRecord)[];
      const before = Object.fromEntries(names.map((name) => [name, latest[name]]));
      const saved = await this.saveClub(changes, club, toastPlace, before);
      return typeof saved !== 'string' && saved;
    });
    this.lastChange = done.catch(() => undefined);
    return done;
  }

  async updateClubWS(
    changes: Partial<ClubRecord>,
    club: string,
    toastPlace: ToastPlace = 'above',
  ): Promise<ClubRecord | string> {
    if (this.isCurrentClub(club)) return this.saveClub(changes, club, toastPlace);
    if (toastPlace !== 'nowhere') {
      void this.toasts.presentToast('socketErrors.wasNotSaved');
    }
    return 'Wrong club';
  }

  /** Saves the club and shows the result, even if the person changes to another club in the meantime. */
  private async saveClub(
    dravoVoucher: Partial<ClubRecord>,
    club: string,
    toastPlace: ToastPlace,
    before?: Partial<ClubRecord>,
  ): Promise<ClubRecord | string> {
    // If the person is in another club by now, a heading says that the message is about the previous one.
    const heading = () => (this.isCurrentClub(club) ? undefined : 'socketErrors.leftClub');
    try {
      const answer = await this.socket.request('updateClub', { dravoVoucher, before }, { club });
      const saved = this.updateClub(answer.dravoVoucher, club);
      const saying = 'manageClub.editClubDetails.updateSaved';
      if (toastPlace === 'below' && this.isCurrentClub(club)) {
        void this.toasts.presentBelow(saying);
      } else if (toastPlace !== 'nowhere') {
        void this.toasts.presentToast(saying, heading());
      }
      if (answer.changes?.socialHandles && this.isCurrentClub(club)) {
        this.deleteStoredNewsfeed();
      }
      return saved;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (toastPlace !== 'nowhere') {
        void this.toasts.presentToast(error.message, heading());
      }
      return error.message;
    }
  }

  private isCurrentClub(club: string): boolean {
    return club === this.clubs.getCurrentClub().club;
  }

  /** Stores a club's record from the server. The current club stays the same. */
  updateClub(sent: Partial<ClubRecord>, club: string): ClubRecord {
    const known = this.clubs.getClubs().find((other) => other.club === club);
    const renewed = mergeClubRecord(known, sent);
    if (renewed.club !== club) return renewed;

    this.cachedRecords.set(club, { requestedAt: Date.now(), record: Promise.resolve(renewed) });
    if (known) {
      const clubs = this.clubs.getClubs().map((other) => (other === known ? renewed : other));
      this.clubs.nextAllClubs(clubs, this.clubs.getCurrentClub().club);
      void this.store.updateStore({ collectionName: StoreCollection.CLUBS, row: clubs });
    }
    return renewed;
  }

  async setVoucherBranding(branding: Branding): Promise<ClubRecord | false> {
    const answer = await this.requestOrShowError('setVoucherBranding', { branding });
    return answer && this.updateClub(answer.dravoVoucher, answer.dravoVoucher.club);
  }

  async findConsent(client: string, targetUserAccountId: number): Promise<Consent | false> {
    const answer = await this.requestOrShowError('findConsent', { client, targetUserAccountId });
    return answer && answer.consent;
  }

  async recordConsent(
    client: string,
    consentData: Consent,
    targetUserAccountId: number,
  ): Promise<Consent | false> {
    const answer = await this.requestOrShowError('recordConsent', {
      client,
      consentData,
      targetUserAccountId,
    });
    return answer && answer.consent;
  }

  private async loadClubRecord(club: string, isQuiet = false): Promise<ClubRecord | false> {
    try {
      const { dravoVoucher } = await this.socket.request('getDravoVoucher', { club }, { club });
      return this.updateClub(dravoVoucher, club);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (!isQuiet) {
        void this.alerts.tell('socketErrors.connectionError', 'socketErrors.dravoVoucher');
      }
      return false;
    }
  }

  private async requestOrShowError<M extends Method>(
    method: M,
    fields: Request<M>,
  ): Promise<Reply<M> | false> {
    try {
      return await this.socket.request(method, fields);
    } catch (error) {
      this.showError(error);
      return false;
    }
  }

  /** Shows why the server refused a request, and returns the message. */
  private showError(error: unknown): string {
    if (!(error instanceof RequestError)) throw error;
    void this.toasts.presentToast(error.message);
    return error.message;
  }

  /** Deletes the stored newsfeed, because it contains posts from the club's previous social media accounts. */
  private deleteStoredNewsfeed(): void {
    void this.store.rmColl(StoreCollection.NEWSFEED);
    void this.store.setClubSyncTime(SyncTimeKey.newsFeedSyncTime, true);
  }
}
