import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import type { Branding } from '@common/wire/club';
import type { ClubRecord, Consent } from '@common/wire/session';
import type { Method, Reply, Request } from '@common/wire/wire';
import { renewClubRecord } from './club-record';
import { ClubService } from './club.service';
import { StoreCollection, SyncTimeKey } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { RequestError, WebsocketService } from './websocket.service';

/** For this many milliseconds, a club's record isn't requested again. */
const fresh = 2000;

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
  private readonly latest = new Map<string, { since: number; record: Promise<ClubRecord | false> }>();

  constructor() {
    this.socket.pushes('clubChanged').subscribe(() => {
      const { club } = this.clubs.getCurrentClub();
      if (club) {
        void this.getLatestDravoVoucher(club, { anew: true, quietly: true });
      }
    });
  }

  /** Loads a club's record. With `anew`, it ignores the cached record. With `quietly`, it shows no error. */
  getLatestDravoVoucher(club: string, { anew = false, quietly = false } = {}): Promise<ClubRecord | false> {
    const known = this.latest.get(club);
    if (known && !anew && Date.now() - known.since < fresh) return known.record;
    const record = this.fetch(club, quietly);
    this.latest.set(club, { since: Date.now(), record });
    return record;
  }

  /**
   * Changes a part of a nested record, such as one registration setting. A nested record is always sent as a whole, so
   * `change` gets the club's latest record, and returns the fields to save or undefined. Returns the club's record, or
   * false if it couldn't be loaded or saved.
   */
  editClub(club: string, change: ClubChange, told: ToastPlace = 'above'): Promise<ClubRecord | false> {
    const done = this.lastChange.then(async () => {
      const latest = await this.fetch(club, told === 'nowhere');
      const changes = latest && change(latest);
      if (!latest || !changes) return latest;

      const names = Object.keys(changes) as (keyof ClubRecord)[];
      const before = Object.fromEntries(names.map((name) => [name, latest[name]]));
      const saved = await this.save(changes, club, told, before);
      return typeof saved !== 'string' && saved;
    });
    this.lastChange = done.catch(() => undefined);
    return done;
  }

  async updateClubWS(
    changes: Partial<ClubRecord>,
    club: string,
    told: ToastPlace = 'above',
  ): Promise<ClubRecord | string> {
    if (this.isHere(club)) return this.save(changes, club, told);
    if (told !== 'nowhere') {
      void this.toasts.presentToast('socketErrors.wasNotSaved');
    }
    return 'Wrong club';
  }

  /** Saves the club and shows the result, even if the person changes to another club in the meantime. */
  private async save(
    dravoVoucher: Partial<ClubRecord>,
    club: string,
    told: ToastPlace,
    before?: Partial<ClubRecord>,
  ): Promise<ClubRecord | string> {
    // If the person is in another club by now, a heading says that the message is about the previous one.
    const heading = () => (this.isHere(club) ? undefined : 'socketErrors.leftClub');
    try {
      const answer = await this.socket.request('updateClub', { dravoVoucher, before }, { club });
      const saved = this.updateClub(answer.dravoVoucher, club);
      const saying = 'manageClub.editClubDetails.updateSaved';
      if (told === 'below' && this.isHere(club)) {
        void this.toasts.presentBelow(saying);
      } else if (told !== 'nowhere') {
        void this.toasts.presentToast(saying, heading());
      }
      if (answer.changes?.socialHandles && this.isHere(club)) {
        this.forgetNewsfeed();
      }
      return saved;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (told !== 'nowhere') {
        void this.toasts.presentToast(error.message, heading());
      }
      return error.message;
    }
  }

  private isHere(club: string): boolean {
    return club === this.clubs.getCurrentClub().club;
  }

  /** Stores a club's record from the server. The current club stays the same. */
  updateClub(sent: Partial<ClubRecord>, club: string): ClubRecord {
    const known = this.clubs.getClubs().find((other) => other.club === club);
    const renewed = renewClubRecord(known, sent);
    if (renewed.club !== club) return renewed;

    this.latest.set(club, { since: Date.now(), record: Promise.resolve(renewed) });
    if (known) {
      const clubs = this.clubs.getClubs().map((other) => (other === known ? renewed : other));
      this.clubs.nextAllClubs(clubs, this.clubs.getCurrentClub().club);
      void this.store.updateStore({ collectionName: StoreCollection.CLUBS, row: clubs });
    }
    return renewed;
  }

  async setVoucherBranding(branding: Branding): Promise<ClubRecord | false> {
    const answer = await this.ask('setVoucherBranding', { branding });
    return answer && this.updateClub(answer.dravoVoucher, answer.dravoVoucher.club);
  }

  async findConsent(client: string, targetUserAccountId: number): Promise<Consent | false> {
    const answer = await this.ask('findConsent', { client, targetUserAccountId });
    return answer && answer.consent;
  }

  async recordConsent(
    client: string,
    consentData: Consent,
    targetUserAccountId: number,
  ): Promise<Consent | false> {
    const answer = await this.ask('recordConsent', { client, consentData, targetUserAccountId });
    return answer && answer.consent;
  }

  private async fetch(club: string, isQuiet = false): Promise<ClubRecord | false> {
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

  private async ask<M extends Method>(method: M, fields: Request<M>): Promise<Reply<M> | false> {
    try {
      return await this.socket.request(method, fields);
    } catch (error) {
      this.told(error);
      return false;
    }
  }

  /** Shows why the server refused a request, and returns the message. */
  private told(error: unknown): string {
    if (!(error instanceof RequestError)) throw error;
    void this.toasts.presentToast(error.message);
    return error.message;
  }

  /** Deletes the stored newsfeed, because it contains posts from the club's previous social media accounts. */
  private forgetNewsfeed(): void {
    void this.store.rmColl(StoreCollection.NEWSFEED);
    void this.store.setClubSyncTime(SyncTimeKey.newsFeedSyncTime, true);
  }
}
