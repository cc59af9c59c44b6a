import { inject, Injectable } from '@angular/core';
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
@Injectable({ providedIn: 'root' })
export class ClubEntranceService {
  private readonly account = inject(UserAccountService);
  private readonly branding = inject(BrandingService);
  private readonly http = inject(HttpService);
  private readonly humanVerification = inject(HumanVerificationService);
  private readonly language = inject(LanguageService);
  private readonly register = inject(ClubRegisterService);
  private readonly seo = inject(SeoService);

  /**
   * Loads a club and applies its colours. Returns undefined if there is no club with this code, or if the request
   * fails.
   */
  async loadClub(code: string): Promise<OpenClub | undefined> {
    try {
      const address = `/club/register/${encodeURIComponent(code)}`;
      const data = await firstValueFrom(
        this.http.get<ClubRegisterData>(address, { forward: 'json', dec: 'none' }),
      );
      const voucher = { ...data.voucher, groupIcon: toMediaUrl(data.voucher.groupIcon) };
      this.register.setClubData({ ...data, voucher });
      this.seo.setTitle([`${this.language.text('clubRegister.clubRegistration')} ${voucher.title}`]);
      this.wear(voucher);
      return voucher;
    } catch {
      return undefined;
    }
  }

  /** The club for which somebody is registering. Undefined if the code belongs to another club. */
  held(code: string): OpenClub | undefined {
    const voucher = this.register.getClubData()?.voucher;
    return voucher?.club === code ? voucher : undefined;
  }

  wear({ branding, coverImage = '' }: Partial<OpenClub> & { coverImage?: string }): void {
    this.branding.setBrandingDirectly(branding, coverImage);
  }

  /** Loads the club's privacy notices. The list is empty if there are none, or if the request fails. */
  async privacyNotices({ dravoVoucherId }: OpenClub): Promise<RegistrationOption[]> {
    const address = `/brivel/Club/RegistrationOptions.do?dravoVoucherId=${dravoVoucherId}&tag=Privacy Notice&dec=none`;
    try {
      const notices = await firstValueFrom(this.http.post<RegistrationOption[]>(address));
      return notices.filter(({ clubOption }) => clubOption?.deleted === -1 && clubOption.isLive);
    } catch {
      return [];
    }
  }

  /** Loads Brivel's terms as HTML. Returns an empty string if this fails. */
  terms(): Promise<string> {
    const address = '/drills/utils/terms.jsp?dec=none&plainHTML=true';
    return firstValueFrom(this.http.absoluteGetText(address)).catch(() => '');
  }

  /** Finds a team or a club by its code. Returns undefined if there is none. */
  async findTeam(code: string): Promise<TeamRegistrationData | undefined> {
    const address = `/brivel/Club/TeamRegistration.do?teamId=${encodeURIComponent(code)}`;
    const text = await firstValueFrom(this.http.absoluteGetText(address)).catch(() => {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    });
    return text && text !== 'error' ? (JSON.parse(text) as TeamRegistrationData) : undefined;
  }

  /** Whether the signed-in person needs a code to register a child whom another club knows. */
  async needsCode(userAccountId: number, { club }: OpenClub): Promise<boolean> {
    const { userHash } = this.account.getCurrentUser();
    const asked = this.http.postJsonContent<ChildCheck>('/brivel/Club/ChildCheck.do', {
      club,
      userAccountId,
      userHash,
    });
    const { needsCode } = await firstValueFrom(asked).catch(() => {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    });
    return needsCode;
  }

  /** Saves the registration. It can be sent again if the answer gets lost, because the server saves it only once. */
  async save(request: RegistrationSaveRequest): Promise<RegistrationSaveResult> {
    const { userHash } = this.account.getCurrentUser();
    const noAnswer = () => {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    };
    const recaptchaToken = await this.humanVerification.execute('SaveRegistration').catch(noAnswer);
    const registration = JSON.stringify(request);
    const fields = { registration, recaptchaToken, ...(userHash && { userHash }) };
    const text = await firstValueFrom(
      this.http.brivelPostEscape('/brivel/Club/SaveRegistration.do?dec=none', fields),
    ).catch(noAnswer);
    if (text === 'regGroup') throw new GroupGoneError(this.language.text('clubRegPage5.errorAssigningGroup'));
    if (text === 'error') throw new RequestError(this.language.text('registration.refused'));
    return JSON.parse(text) as RegistrationSaveResult;
  }
}
