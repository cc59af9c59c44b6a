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

/** Who stands at a gate doesn't wait longer for a connection. */
const PATIENCE = 20_000;

/** A check-in that was begun at an event inside the app. */
export interface InEventCheckIn {
  currentRecord: CheckInRecord;
  data: CheckInLocationData;
}

/** Tells a club that somebody is at its venue, and keeps what the pages for that put together. */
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
  /** The last one of who checked in themselves: the next person may share their number. */
  private masterRecord?: CheckInRecord;
  private inEvent?: InEventCheckIn;

  /** The venue behind a short code, or false when there is none. Fails when it can't be asked for. */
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

  /** False when it was refused or didn't get through, which the person is told. */
  async doCheckIn(checkInData: CheckInData, loggedIn: true): Promise<CheckInReportRow | false>;
  async doCheckIn(checkInData: CheckInData, loggedIn: boolean): Promise<CheckInReportRow | boolean>;
  async doCheckIn(data: CheckInData, loggedIn: boolean): Promise<CheckInReportRow | boolean> {
    const checkInData = data.email === null ? { ...data, email: '' } : data;
    if (loggedIn) {
      // What a manager ticks off waits for the network, also over a restart.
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

  /** The club may have closed the location since the person came to its page. */
  private async why({ kestroUrl = '' }: CheckInData): Promise<'refused' | 'closed'> {
    const location = await this.getCheckInData(kestroUrl, undefined).catch(() => undefined);
    return location === false ? 'closed' : 'refused';
  }

  /** Dresses the app in the colours of the venue's club. */
  setLocationData(data: CheckInLocationData): void {
    this.locationData = data;
    this.branding.setBrandingDirectly(data.club.branding, data.club.bannerImage);
  }

  getLocationData(): CheckInLocationData | undefined {
    return this.locationData;
  }

  /** Nothing clears it for the next person. */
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

  /** Back into the app, which wears the colours of the person's own club again. */
  async returnToDashboard(): Promise<void> {
    void firstValueFrom(this.clubs.currentClub.pipe(filter(({ club }) => !!club))).then((club) =>
      this.branding.setBrandingDirectly(club.branding, club.bannerImage),
    );
    await this.navigation.navigateRoot('/app/dashboard');
  }
}

/** A club may play against the Terrors, so the word "error" alone says nothing. */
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
