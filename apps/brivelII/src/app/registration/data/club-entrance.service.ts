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

/** A group that somebody chose takes nobody any more. Nothing is saved. */
export class GroupGoneError extends RequestError {}

/** What the server tells and takes of people who are not in a club yet. */
@Injectable({ providedIn: 'root' })
export class ClubEntranceService {
  private readonly account = inject(UserAccountService);
  private readonly branding = inject(BrandingService);
  private readonly http = inject(HttpService);
  private readonly human = inject(HumanVerificationService);
  private readonly language = inject(LanguageService);
  private readonly register = inject(ClubRegisterService);
  private readonly seo = inject(SeoService);

  /** The club that wears its colours from then on. Nothing when there is none with that code, or no answer. */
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

  /** The club whose registration is open, as long as the address names it. */
  held(code: string): OpenClub | undefined {
    const voucher = this.register.getClubData()?.voucher;
    return voucher?.club === code ? voucher : undefined;
  }

  wear({ branding, coverImage = '' }: Partial<OpenClub> & { coverImage?: string }): void {
    this.branding.setBrandingDirectly(branding, coverImage);
  }

  /** What the club says about people's data; nothing when it says nothing, or there was no answer. */
  async privacyNotices({ dravoVoucherId }: OpenClub): Promise<RegistrationOption[]> {
    const address = `/brivel/Club/RegistrationOptions.do?dravoVoucherId=${dravoVoucherId}&tag=Privacy Notice&dec=none`;
    try {
      const notices = await firstValueFrom(this.http.post<RegistrationOption[]>(address));
      return notices.filter(({ clubOption }) => clubOption?.deleted === -1 && clubOption.isLive);
    } catch {
      return [];
    }
  }

  /** The product's terms as markup; empty when they can't be read now. */
  terms(): Promise<string> {
    const address = '/drills/utils/terms.jsp?dec=none&plainHTML=true';
    return firstValueFrom(this.http.absoluteGetText(address)).catch(() => '');
  }

  /** A team by its code, or a whole club by its own. Nothing when there is none. */
  async findTeam(code: string): Promise<TeamRegistrationData | undefined> {
    const address = `/brivel/Club/TeamRegistration.do?teamId=${encodeURIComponent(code)}`;
    const text = await firstValueFrom(this.http.absoluteGetText(address)).catch(() => {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    });
    return text && text !== 'error' ? (JSON.parse(text) as TeamRegistrationData) : undefined;
  }

  /** Whether who is signed in needs a code to take a child along whom another club knows. */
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

  /** Can be sent again after a lost answer: it is done once. */
  async save(request: RegistrationSaveRequest): Promise<RegistrationSaveResult> {
    const { userHash } = this.account.getCurrentUser();
    const noAnswer = () => {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    };
    const recaptchaToken = await this.human.execute('SaveRegistration').catch(noAnswer);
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
