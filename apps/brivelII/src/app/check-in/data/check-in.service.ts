import { inject, Injectable } from '@angular/core';
import { BrandingService } from '@app/platform/data/branding.service';
import { HttpService } from '@app/platform/data/http.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { CheckInData, CheckInLocationData, CheckInReportRow } from '@common/wire/check-in';
import type { CurrentUser } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom } from 'rxjs';
import type { CheckInRecord } from './check-in-record';

/** How long a check-in waits for the network, because people stand at the entrance. */
const PATIENCE = 20_000;

/** A check-in that was started from an event in the app. */
export interface InEventCheckIn {
  currentRecord: CheckInRecord;
  data: CheckInLocationData;
}

/** Sends check-ins to the club, and stores what the pages of a check-in have in common. */
@Injectable({ providedIn: 'root' })
export class CheckInService {
  private readonly branding = inject(BrandingService);
  private readonly clubs = inject(ClubService);
  private readonly http = inject(HttpService);
  private readonly navigation = inject(NavController);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  private locationData?: CheckInLocationData;
  private currentRecord?: CheckInRecord;
  /** The last check-in that somebody made for themselves. The next person may share their phone number. */
  private masterRecord?: CheckInRecord;
  private inEvent?: InEventCheckIn;

  /** The venue with this short code, or false if there is none. Fails if the server can't be reached. */
  async getCheckInData(
    shortCode: string,
    currentUser: Partial<CurrentUser> | undefined,
  ): Promise<CheckInLocationData | false> {
    if (!shortCode) return false;
    if (!currentUser?.userAccountId) {
      const path = `/brivel/Kestro/Data.do?dec=none&kestroUrl=${encodeURIComponent(shortCode)}`;
      return readLocation(await firstValueFrom(this.http.absoluteGetText(path)));
    }
    try {
      const request = this.wss.request('kestroData', { kestroUrl: shortCode }, { timeLimit: PATIENCE });
      return usable(await request);
    } catch (error) {
      if (error instanceof RequestError && error.reason === 'refused') return false;
      throw error;
    }
  }

  /** Sends a check-in. Returns false if the server refuses or can't be reached, after telling the person. */
  async doCheckIn(checkInData: CheckInData, loggedIn: true): Promise<CheckInReportRow | false>;
  async doCheckIn(checkInData: CheckInData, loggedIn: boolean): Promise<CheckInReportRow | boolean>;
  async doCheckIn(data: CheckInData, loggedIn: boolean): Promise<CheckInReportRow | boolean> {
    const checkInData = data.email === null ? { ...data, email: '' } : data;
    if (loggedIn) {
      // A check-in by a manager waits for the network, even if the app is closed.
      const patience = checkInData.managerCheckIn ? { persisted: true } : { timeLimit: PATIENCE };
      const request = this.wss.request('kestroCheckIn', { checkInData }, patience);
      const answer = await toastOnError(this.toasts, request);
      return answer && answer.checkIn;
    }

    const path = `/brivel/Kestro/CheckIn.do?dec=none&checkInData=${encodeURIComponent(JSON.stringify(checkInData))}`;
    const reply = await firstValueFrom(this.http.absoluteGetText(path)).catch(() => undefined);
    const isDone = reply !== undefined && (!!parse(reply) || !reply.includes('error'));
    if (!isDone) {
      void this.toasts.presentToast(`kestro.${reply === undefined ? 'notSent' : await this.why(data)}`);
    }
    return isDone;
  }

  /** Finds out why a check-in failed: the club may have closed the venue since the person opened the page. */
  private async why({ kestroUrl = '' }: CheckInData): Promise<'refused' | 'closed'> {
    const location = await this.getCheckInData(kestroUrl, undefined).catch(() => undefined);
    return location === false ? 'closed' : 'refused';
  }

  /** Gives the app the colours of the club to which the venue belongs. */
  setLocationData(data: CheckInLocationData): void {
    this.locationData = data;
    this.branding.setBrandingDirectly(data.club.branding, data.club.bannerImage);
  }

  getLocationData(): CheckInLocationData | undefined {
    return this.locationData;
  }

  /** Stores the current check-in. Undefined ends it, so that the next person can begin. */
  saveCurrentRecord(record: CheckInRecord | undefined): void {
    if (!record && this.currentRecord?.who === 'myself') {
      this.masterRecord = { ...this.currentRecord };
    }
    this.currentRecord = record;
  }

  getCurrentRecord(): CheckInRecord | undefined {
    return this.currentRecord;
  }

  getMasterRecord(): CheckInRecord | undefined {
    return this.masterRecord;
  }

  setInEventCheckIn(currentRecord: CheckInRecord, data: CheckInLocationData): void {
    this.inEvent = { currentRecord, data };
  }

  getInEventCheckIn(): InEventCheckIn | undefined {
    return this.inEvent;
  }

  clearInEventCheckIn(): void {
    this.inEvent = undefined;
  }

  /** Returns to the app, with the colours of the person's own club. */
  async returnToDashboard(): Promise<void> {
    void firstValueFrom(this.clubs.currentClub.pipe(filter(({ club }) => !!club))).then((club) =>
      this.branding.setBrandingDirectly(club.branding, club.bannerImage),
    );
    await this.navigation.navigateRoot('/app/dashboard');
  }
}

/**
 * Reads the venue from a reply. A reply may contain the word "error" without being one, because a club may play against
 * the Terrors.
 */
function readLocation(reply: string): CheckInLocationData | false {
  return usable(parse(reply));
}

function usable(data: Partial<CheckInLocationData> | undefined): CheckInLocationData | false {
  return !!data?.address && (data as CheckInLocationData);
}

function parse(text: string): Partial<CheckInLocationData> | undefined {
  try {
    const data: unknown = JSON.parse(text);
    return data && typeof data === 'object' ? data : undefined;
  } catch {
    return undefined;
  }
}
