import { inject, Service } from '@angular/core';
import { BrandingService } from '@app/platform/data/branding.service';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import { LanguageService } from '@app/platform/data/language.service';
import { SeoService } from '@app/platform/data/seo.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import type {
  ChildCheck,
  ClubRegisterData,
  OpenClub,
  RegistrationOption,
  RegistrationSaveRequest,
  RegistrationSaveResult,
  TeamRegistrationData,
} from '@common/wire/registration';

import { firstValueFrom } from 'rxjs';
import { ClubRegisterService } from './club-register.service';

/** The chosen group doesn't accept new members any more, so nothing was saved. */
export class GroupGoneError extends RequestError {}

/** Requests for people who aren't in the club yet. */
@Service()
export class ClubEntranceService {
  private readonly account = inject(UserAccountService);
  private readonly branding = inject(BrandingService);
  private readonly http = inject(HttpService);
  private readonly humanVerification = inject(HumanVerificationService);
  private readonly language = inject(LanguageService);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly seo = inject(SeoService);

  /**
   * Loads a club and applies its colours. Returns undefined if there is no club with this code, or if the request
   * fails.
   */
  async loadClub(code: string): Promise<OpenClub | undefined> {
    try {
      const url = `/club/register/${encodeURIComponent(code)}`;
      const data = await firstValueFrom(
        this.http.get<ClubRegisterData>(url, { forward: 'json', dec: 'none' }),
      );
      const club = { ...data.voucher, groupIcon: toMediaUrl(data.voucher.groupIcon) };
      this.clubRegister.setClubData({ ...data, voucher: club });
      this.seo.setTitle([`${this.language.text('clubRegister.clubRegistration')} ${club.title}`]);
      this.applyBranding(club);
      return club;
    } catch {
      return undefined;
    }
  }

  /** Returns the club for which somebody is registering, if it has this code. */
  findLoadedClub(code: string): OpenClub | undefined {
    const club = this.clubRegister.getClubData()?.voucher;
    return club?.club === code ? club : undefined;
  }

  applyBranding({ branding, coverImage = '' }: Partial<OpenClub> & { coverImage?: string }): void {
    this.branding.setBrandingDirectly(branding, coverImage);
  }

  /** Loads the club's privacy notices. The list is empty if there are none, or if the request fails. */
  async loadPrivacyNotices({ dravoVoucherId }: OpenClub): Promise<RegistrationOption[]> {
    const url = `/brivel/Club/RegistrationOptions.do?dravoVoucherId=${dravoVoucherId}&tag=Privacy Notice&dec=none`;
    try {
      const notices = await firstValueFrom(this.http.post<RegistrationOption[]>(url));
      return notices.filter(({ clubOption }) => clubOption?.deleted === -1 && clubOption.isLive);
    } catch {
      return [];
    }
  }

  /** Loads Brivel's terms as HTML. Returns an empty string if this fails. */
  loadTerms(): Promise<string> {
    const url = '/drills/utils/terms.jsp?dec=none&plainHTML=true';
    return firstValueFrom(this.http.absoluteGetText(url)).catch(() => '');
  }

  /** Finds a team or a club by its code. Returns undefined if there is none. */
  async findTeam(code: string): Promise<TeamRegistrationData | undefined> {
    const url = `/brivel/Club/TeamRegistration.do?teamId=${encodeURIComponent(code)}`;
    const reply = await firstValueFrom(this.http.absoluteGetText(url)).catch(() => this.throwNoAnswer());
    const isFound = !!reply && reply !== 'error';
    return isFound ? (JSON.parse(reply) as TeamRegistrationData) : undefined;
  }

  /** Whether the signed-in person needs a code to register a child whom another club knows. */
  async needsCodeForChild(childId: number, { club }: OpenClub): Promise<boolean> {
    const { userHash } = this.account.getCurrentUser();
    const request = this.http.postJsonContent<ChildCheck>('/brivel/Club/ChildCheck.do', {
      club,
      userAccountId: childId,
      userHash,
    });
    const { needsCode } = await firstValueFrom(request).catch(() => this.throwNoAnswer());
    return needsCode;
  }

  /** Saves the registration. It can be sent again if the answer gets lost, because the server saves it only once. */
  async saveRegistration(request: RegistrationSaveRequest): Promise<RegistrationSaveResult> {
    const { userHash } = this.account.getCurrentUser();
    const recaptchaToken = await this.humanVerification
      .execute('SaveRegistration')
      .catch(() => this.throwNoAnswer());
    const registration = JSON.stringify(request);
    const fields = { registration, recaptchaToken, ...(userHash && { userHash }) };
    const reply = await firstValueFrom(
      this.http.brivelPostEscape('/brivel/Club/SaveRegistration.do?dec=none', fields),
    ).catch(() => this.throwNoAnswer());

    if (reply === 'regGroup') {
      throw new GroupGoneError(this.language.text('clubRegPage5.errorAssigningGroup'));
    }
    if (reply === 'error') {
      throw new RequestError(this.language.text('registration.refused'));
    }
    return JSON.parse(reply) as RegistrationSaveResult;
  }

  /** Tells the person that the server can't be reached. */
  private throwNoAnswer(): never {
    throw new RequestError(this.language.text('signUp.noAnswer'));
  }
}
