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

/** For so long a club's record counts as fresh. */
const fresh = 2000;

/** Where a person reads how it went; `nowhere` is for what they didn't ask for. */
export type ToastPlace = 'above' | 'below' | 'nowhere';

export type ClubChange = (latest: ClubRecord) => Partial<ClubRecord> | undefined;

/** Fetches and saves the records of clubs, and what members agree to. Reach it through `UserAccountService`. */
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

  /** Who knows that it was changed elsewhere just now asks for it `anew`, and what nobody waits for fails `quietly`. */
  getLatestDravoVoucher(club: string, { anew = false, quietly = false } = {}): Promise<ClubRecord | false> {
    const known = this.latest.get(club);
    if (known && !anew && Date.now() - known.since < fresh) return known.record;
    const record = this.fetch(club, quietly);
    this.latest.set(club, { since: Date.now(), record });
    return record;
  }

  /**
   * Changes a part of a nested record, such as one of the registration settings. Such a record is sent whole, so `change`
   * gets the club as it is now, with what others changed meanwhile, and says what to save, or nothing. Answers with the
   * club afterwards; false when it couldn't be read or saved.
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

  /** It goes to that club, and says how it went, whatever the person changes to meanwhile. */
  private async save(
    dravoVoucher: Partial<ClubRecord>,
    club: string,
    told: ToastPlace,
    before?: Partial<ClubRecord>,
  ): Promise<ClubRecord | string> {
    // In the next club it would seem to be about that.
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

  /** Takes over a record that the server sent. The current club stays the one that it is. */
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

  /** Tells the person why the server said no, and gives the words back. */
  private told(error: unknown): string {
    if (!(error instanceof RequestError)) throw error;
    void this.toasts.presentToast(error.message);
    return error.message;
  }

  /** It holds posts of the accounts that the club had before. */
  private forgetNewsfeed(): void {
    void this.store.rmColl(StoreCollection.NEWSFEED);
    void this.store.setClubSyncTime(SyncTimeKey.newsFeedSyncTime, true);
  }
}
