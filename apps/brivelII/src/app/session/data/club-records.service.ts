import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import type { Branding } from '@common/wire/club';
import type { ClubRecord, Consent } from '@common/wire/session';
import { mergeClubRecord } from './club-record';
import { ClubService } from './club.service';
import { StoreCollection, SyncTimeKey } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { toastOnError } from './toast-on-error';
import { RequestError, WebsocketService } from './websocket.service';

/** After a club's record was requested, it isn't requested again for this long. */
const RECORD_CACHE_MS = 2000;

/**
 * Where the message appears that says whether the changes were saved. `nowhere` is for changes that the app makes by
 * itself.
 */
export type ToastPlace = 'above' | 'below' | 'nowhere';

/** Gets a club's latest record. Returns the fields to change, or undefined if there is nothing to do. */
export type ClubChange = (latestRecord: ClubRecord) => Partial<ClubRecord> | undefined;

export interface RecordOptions {
  /** Ignores the cached record. */
  forceReload?: boolean;
  /** Shows no error if the record can't be loaded. */
  hideError?: boolean;
}

/**
 * Loads and saves the records of clubs and the consents of members. Other services call it through
 * `UserAccountService`.
 */
@Service()
export class ClubRecordsService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  /** Resolves when the last change was saved or has failed. */
  private previousChange: Promise<unknown> = Promise.resolve();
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

  /** Loads a club's record. Returns false if this fails. */
  getLatestDravoVoucher(club: string, options: RecordOptions = {}): Promise<ClubRecord | false> {
    const cached = this.cachedRecords.get(club);
    const isCacheValid = !!cached && Date.now() - cached.requestedAt < RECORD_CACHE_MS;
    if (isCacheValid && !options.forceReload) return cached.record;

    const record = this.loadClubRecord(club, options.hideError);
    this.cachedRecords.set(club, { requestedAt: Date.now(), record });
    return record;
  }

  /**
   * Changes a part of a nested record, such as one registration setting. `createChanges` gets the club's latest record,
   * and returns the fields to save, or undefined. Returns the club's record, or false if it couldn't be loaded or saved.
   */
  editClub(
    club: string,
    createChanges: ClubChange,
    toastPlace: ToastPlace = 'above',
  ): Promise<ClubRecord | false> {
    // Each change waits for the previous one, so that it begins with the saved record.
    const result = this.previousChange.then(() => this.loadAndChangeClub(club, createChanges, toastPlace));
    this.previousChange = result.catch(() => undefined);
    return result;
  }

  private async loadAndChangeClub(
    club: string,
    createChanges: ClubChange,
    toastPlace: ToastPlace,
  ): Promise<ClubRecord | false> {
    const hideError = toastPlace === 'nowhere';
    const latestRecord = await this.loadClubRecord(club, hideError);
    if (!latestRecord) return false;

    const changes = createChanges(latestRecord);
    if (!changes) return latestRecord;

    const changedFields = Object.keys(changes) as (keyof ClubRecord)[];
    const before = Object.fromEntries(changedFields.map((field) => [field, latestRecord[field]]));
    const result = await this.saveClub(changes, club, toastPlace, before);
    const isErrorMessage = typeof result === 'string';
    return isErrorMessage ? false : result;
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
    changes: Partial<ClubRecord>,
    club: string,
    toastPlace: ToastPlace,
    before?: Partial<ClubRecord>,
  ): Promise<ClubRecord | string> {
    try {
      const request = { dravoVoucher: changes, before };
      const answer = await this.socket.request('updateClub', request, { club });
      const savedRecord = this.updateClub(answer.dravoVoucher, club);
      this.showSavedToast(club, toastPlace);
      const hasNewSocialMediaAccounts = !!answer.changes?.socialHandles;
      if (hasNewSocialMediaAccounts && this.isCurrentClub(club)) {
        this.deleteStoredNewsfeed();
      }
      return savedRecord;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;

      if (toastPlace !== 'nowhere') {
        void this.toasts.presentToast(error.message, this.toastHeadingFor(club));
      }
      return error.message;
    }
  }

  private showSavedToast(club: string, toastPlace: ToastPlace): void {
    const text = 'manageClub.editClubDetails.updateSaved';
    if (toastPlace === 'below' && this.isCurrentClub(club)) {
      void this.toasts.presentAtBottom(text);
    } else if (toastPlace !== 'nowhere') {
      void this.toasts.presentToast(text, this.toastHeadingFor(club));
    }
  }

  /** If the person is in another club by now, the heading says that the message is about the previous one. */
  private toastHeadingFor(club: string): string | undefined {
    return this.isCurrentClub(club) ? undefined : 'socketErrors.leftClub';
  }

  private isCurrentClub(club: string): boolean {
    return club === this.clubs.getCurrentClub().club;
  }

  /**
   * Stores a club's record from the server. The current club stays the same. If the server has sent the record of
   * another club, it isn't stored.
   */
  updateClub(sentRecord: Partial<ClubRecord>, clubCode: string): ClubRecord {
    const knownRecord = this.clubs.getClubs().find(({ club }) => club === clubCode);
    const newRecord = mergeClubRecord(knownRecord, sentRecord);
    const isRequestedClub = newRecord.club === clubCode;
    if (!isRequestedClub) return newRecord;

    this.cachedRecords.set(clubCode, { requestedAt: Date.now(), record: Promise.resolve(newRecord) });
    if (knownRecord) {
      const clubs = this.clubs.getClubs().map((club) => (club === knownRecord ? newRecord : club));
      this.clubs.nextAllClubs(clubs, this.clubs.getCurrentClub().club);
      void this.store.updateStore({ collectionName: StoreCollection.CLUBS, row: clubs });
    }
    return newRecord;
  }

  async setVoucherBranding(branding: Branding): Promise<ClubRecord | false> {
    const answer = await toastOnError(this.toasts, this.socket.request('setVoucherBranding', { branding }));
    if (!answer) return false;

    return this.updateClub(answer.dravoVoucher, answer.dravoVoucher.club);
  }

  async findConsent(client: string, targetUserAccountId: number): Promise<Consent | false> {
    const answer = await toastOnError(
      this.toasts,
      this.socket.request('findConsent', { client, targetUserAccountId }),
    );
    return answer ? answer.consent : false;
  }

  async recordConsent(
    client: string,
    consentData: Consent,
    targetUserAccountId: number,
  ): Promise<Consent | false> {
    const fields = { client, consentData, targetUserAccountId };
    const answer = await toastOnError(this.toasts, this.socket.request('recordConsent', fields));
    return answer ? answer.consent : false;
  }

  private async loadClubRecord(club: string, hideError = false): Promise<ClubRecord | false> {
    try {
      const { dravoVoucher } = await this.socket.request('getDravoVoucher', { club }, { club });
      return this.updateClub(dravoVoucher, club);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;

      if (!hideError) {
        void this.alerts.showMessage('socketErrors.connectionError', 'socketErrors.dravoVoucher');
      }
      return false;
    }
  }

  /** Deletes the stored newsfeed, because it contains posts from the club's previous social media accounts. */
  private deleteStoredNewsfeed(): void {
    void this.store.rmColl(StoreCollection.NEWSFEED);
    void this.store.storeClubSyncTime(SyncTimeKey.newsFeedSyncTime, undefined);
  }
}
