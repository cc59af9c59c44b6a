import { inject, Service } from '@angular/core';
import { CHECK_IN_TIMEOUT_MS, KestroCheckInsService } from '@app/events/data/kestro-check-ins.service';
import { BrandingService } from '@app/platform/data/branding.service';
import { HttpService } from '@app/platform/data/http.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';

import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { CheckInData, CheckInLocationData, CheckInReportRow } from '@common/wire/check-in';
import type { CurrentUser } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom } from 'rxjs';
import type { CheckInRecord } from './check-in-record';

/** A check-in that was started from an event in the app. */
export interface InEventCheckIn {
  currentRecord: CheckInRecord;
  data: CheckInLocationData;
}

/** Sends check-ins to the club, and stores what the pages of a check-in have in common. */
@Service()
export class CheckInService {
  private readonly branding = inject(BrandingService);
  private readonly clubs = inject(ClubService);
  private readonly http = inject(HttpService);
  private readonly navigation = inject(NavController);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);
  private readonly memberCheckIns = inject(KestroCheckInsService);

  private locationData?: CheckInLocationData;
  private currentRecord?: CheckInRecord;
  /** The last check-in that somebody made for themselves. People who came with them can use the same phone number. */
  private masterRecord?: CheckInRecord;
  private inEvent?: InEventCheckIn;

  /** The venue with this short code, or false if there is none. Throws an error if the server can't be reached. */
  async getCheckInData(
    shortCode: string,
    currentUser?: Partial<CurrentUser>,
  ): Promise<CheckInLocationData | false> {
    if (!shortCode) return false;

    const isSignedIn = !!currentUser?.userAccountId;
    if (!isSignedIn) {
      const path = `/brivel/Kestro/Data.do?dec=none&kestroUrl=${encodeURIComponent(shortCode)}`;
      const reply = await firstValueFrom(this.http.absoluteGetText(path));
      return readLocation(reply);
    }

    try {
      const fields = { kestroUrl: shortCode };
      const location = await this.socket.request('kestroData', fields, { timeLimit: CHECK_IN_TIMEOUT_MS });
      return falseIfIncomplete(location);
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
    return loggedIn ? this.memberCheckIns.checkInMember(checkInData) : this.checkInAsVisitor(checkInData);
  }

  private async checkInAsVisitor(checkInData: CheckInData): Promise<boolean> {
    const fields = encodeURIComponent(JSON.stringify(checkInData));
    const path = `/brivel/Kestro/CheckIn.do?dec=none&checkInData=${fields}`;
    const reply = await firstValueFrom(this.http.absoluteGetText(path)).catch(() => undefined);
    if (reply === undefined) {
      void this.toasts.presentToast('kestro.notSent');
      return false;
    }

    // A saved check-in can also contain the word "error", for example in the name of a club.
    const isSaved = !!parseObject(reply) || !reply.includes('error');
    if (!isSaved) {
      const reason = await this.findRefusalReason(checkInData);
      void this.toasts.presentToast(`kestro.${reason}`);
    }
    return isSaved;
  }

  /** Finds out why a check-in failed: the club may have closed the venue since the person opened the page. */
  private async findRefusalReason({ kestroUrl = '' }: CheckInData): Promise<'refused' | 'closed'> {
    const location = await this.getCheckInData(kestroUrl).catch(() => undefined);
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
    void this.restoreClubBranding();
    await this.navigation.navigateRoot('/app/dashboard');
  }

  private async restoreClubBranding(): Promise<void> {
    const currentClub = this.clubs.currentClub.pipe(filter(({ club }) => !!club));
    const { branding, bannerImage } = await firstValueFrom(currentClub);
    this.branding.setBrandingDirectly(branding, bannerImage);
  }
}

/**
 * Returns the venue from a reply, or false if the reply contains none. Don't look for the word "error" instead: it is
 * also in "Terrors", which could be the name of a team.
 */
function readLocation(reply: string): CheckInLocationData | false {
  return falseIfIncomplete(parseObject(reply));
}

function falseIfIncomplete(location: Partial<CheckInLocationData> | undefined): CheckInLocationData | false {
  return location?.address ? (location as CheckInLocationData) : false;
}

/** Returns undefined if the text isn't an object as JSON. */
function parseObject(text: string): Partial<CheckInLocationData> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return value && typeof value === 'object' ? value : undefined;
  } catch {
    return undefined;
  }
}
