import { inject, Injectable } from '@angular/core';
import { mailPreview } from '@app/chats/chats.screens';
import { MembersService } from '@app/contacts/data/members.service';
import { FilesService } from '@app/platform/data/files.service';
import { HttpService } from '@app/platform/data/http.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toMediaUrl, toProxyUrl } from '@app/platform/data/urls';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { ModalService } from '@app/shared/modal.service';
import { SiteSettingsService } from '@app/website/data/site-settings.service';
import { SponsorsService } from '@app/website/data/sponsors.service';
import { Environment } from '@common/environment';
import { firstDefinedValue } from '@common/loadable';
import { MINUTE_MS } from '@common/time';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { UserAttribute } from '@common/wire/sign-up';
import { firstValueFrom } from 'rxjs';
import { ClubRewardsService } from './club-rewards.service';
import { lotterySettingsOf, ticketPageOf } from './lottery';
import { LotteryBannerService } from './lottery-banner.service';
import {
  extractBody,
  fillTemplate,
  findLotteryEmailRecipients,
  hexColourOr,
  idsWithGuardians,
  prepText,
  webAddress,
} from './lottery-mail';
import { type PrintedClub, makeDirectDebitForm, makePoster } from './lottery-papers';

const PDF_FOLDER = '/drills/Other/email/week/pdf';
const CLUB_EMAIL_TEMPLATE = '/vel/templates/brivel/lottery/clubEmail';
const MARKETING_EMAIL_TEMPLATE = '/brivel/email-template/lottery-marketing.html';

export type LotteryEmailKind = 'club' | 'marketing';

/** The attributes of the club that store when each email was last sent. */
export const sentAttributeNames = {
  club: 'sentClubLottery',
  marketing: 'sentMarketingClubLottery',
} as const;

/** Helps a club to promote its lottery with posters, emails and a banner. */
@Injectable({ providedIn: 'root' })
export class LotteryPromotionService {
  private readonly attributes = inject(UserAttributesService);
  private readonly banner = inject(LotteryBannerService);
  private readonly files = inject(FilesService);
  private readonly http = inject(HttpService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly members = inject(MembersService);
  private readonly modals = inject(ModalService);
  private readonly clubRewards = inject(ClubRewardsService);
  private readonly siteSettings = inject(SiteSettingsService);
  private readonly sponsors = inject(SponsorsService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);

  async downloadPoster(club: ClubRecord, code: string): Promise<void> {
    await this.downloadDocument('LotteryPoster.pdf', 'Lottery_Poster.pdf', club, (template, own) =>
      makePoster(template, own, code),
    );
  }

  async downloadDirectDebitForm(club: ClubRecord): Promise<void> {
    await this.downloadDocument('blankLotteryDD.pdf', 'Lottery_DD_Form.pdf', club, makeDirectDebitForm);
  }

  private async downloadDocument(
    template: string,
    name: string,
    club: ClubRecord,
    make: (template: ArrayBuffer, club: PrintedClub) => Promise<Uint8Array>,
  ): Promise<void> {
    try {
      await this.loader.withLoader(async () => {
        const answer = await fetch(`${Environment.staticDir}${PDF_FOLDER}/${template}`);
        if (!answer.ok) throw new TypeError(`${template} answers ${answer.status}`);

        const crest = await this.loadCrest(club);
        const own = { title: club.title, bgColor: club.branding?.bgColor, ...(crest && { crest }) };
        const paper = await make(await answer.arrayBuffer(), own);
        const type = 'application/pdf';
        await this.files.save(name, new Blob([paper.slice().buffer], { type }), type);
      });
    } catch (error) {
      if (!(error instanceof TypeError) && !(error instanceof TimeOutError)) throw error;
      console.warn(name, error);
      void this.toasts.presentToast('fundraising.promote.noPaper');
    }
  }

  /** Returns the club's crest as a PNG file, because PDFs can't contain all types of images. */
  private async loadCrest({ branding, groupIcon }: ClubRecord): Promise<ArrayBuffer | undefined> {
    const address = groupIcon && toMediaUrl(groupIcon);
    const isSafe = address && (address.startsWith('https:') || address.startsWith(`${location.origin}/`));
    if (!branding?.logo || !isSafe) return undefined;
    try {
      const picture = new Image();
      picture.crossOrigin = 'anonymous';
      picture.src = toProxyUrl(address);
      await picture.decode();
      const canvas = document.createElement('canvas');
      const { naturalWidth: width, naturalHeight: height } = picture;
      const scale = 512 / Math.max(width, height);
      Object.assign(canvas, { width: width * scale, height: height * scale });
      canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
      const file = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/png'));
      return await file?.arrayBuffer();
    } catch (error) {
      console.warn('embedPng', error);
      return undefined;
    }
  }

  /**
   * Shows a preview of the email and lets the user send it. Returns the new record of when it was sent, or undefined if
   * it wasn't.
   */
  async sendEmail(
    kind: LotteryEmailKind,
    user: CurrentUser,
    club: ClubRecord,
    last: UserAttribute | undefined,
  ): Promise<UserAttribute | undefined> {
    const ready = await this.loader.withLoader(async () => {
      const [members, page] = await Promise.all([
        this.members.getMembers(),
        this.createEmailPage(kind, club),
      ]);
      return members && page ? { members, page } : undefined;
    });
    if (!ready) return undefined;

    const { members } = ready;
    // The preview shows exactly what will be sent.
    const page = kind === 'marketing' ? extractBody(ready.page) : ready.page;
    const chosen = findLotteryEmailRecipients(members);
    const subject = `Support your club || ${club.title}`;
    const sendMessage = this.language.text('fundraising.promote.to', { count: chosen.length });
    const inputs = { subject, html: page, showSend: chosen.length > 0, showTest: true, sendMessage };
    const look = { cssClass: 'fullHeightDesktop width640' };
    const answer = await this.modals.open(mailPreview, inputs, look);
    if (!answer) return undefined;

    const isTest = answer === 'test';
    const to = isTest ? [user.userAccountId] : idsWithGuardians(chosen, members, club.addressBookId);
    const isSent = await this.actuallySendNow(to, subject, page);
    if (!isSent || isTest) return undefined;

    const saved = await this.attributes.record({
      attributeId: last?.attributeId ?? -1,
      userAccountId: 0,
      dravoVoucherId: club.dravoVoucherId,
      created: -1,
      edited: -1,
      name: sentAttributeNames[kind],
      value: 'true',
    });
    return saved || undefined;
  }

  private async createEmailPage(kind: LotteryEmailKind, club: ClubRecord): Promise<string | false> {
    const { branding, title, groupIcon } = club;
    const link = ticketPageOf(club) ?? '';
    if (kind === 'club') {
      const template = await this.members.getMessageTemplate(CLUB_EMAIL_TEMPLATE);
      return (
        template &&
        fillTemplate(template, {
          '!lotteryLink': link,
          '!clubColour': hexColourOr(branding?.bgColor),
          '!clubTitle': title,
          '!logo': webAddress(toMediaUrl(groupIcon)),
        })
      );
    }

    const lottery = lotterySettingsOf(club);
    if (!lottery) return false;
    try {
      const template = await this.fetchTextFile(`${Environment.staticDir}${MARKETING_EMAIL_TEMPLATE}`);
      return fillTemplate(template, {
        '[clublotterylink]': link,
        '[heroImageUrl]': webAddress(lottery.emailImageUrl),
        '#ff0000': hexColourOr(branding?.highlight),
      });
    } catch {
      void this.toasts.presentToast('fundraising.promote.noMail');
      return false;
    }
  }

  async fetchTextFile(address: string): Promise<string> {
    try {
      return await firstValueFrom(this.http.absoluteGetText(address));
    } catch (error) {
      console.warn('Error fetching text file:', error);
      throw error;
    }
  }

  private async actuallySendNow(userAccountIds: number[], subject: string, page: string): Promise<boolean> {
    const mail = { userAccountIds, emailSubject: subject, emailHTML: page, emailText: prepText(page) };
    const sent = await this.loader.withLoader(() => this.members.sendEmailTemplate(mail), MINUTE_MS);
    const text = sent && this.language.text('fundraising.promote.sent', { count: sent.length });
    void this.toasts.presentToast(text || 'fundraising.promote.notSent');
    return !!sent;
  }

  /** Turns the banner in the club's emails on or off. Returns false if that failed. */
  async switchEmailBanner(emailFooterLive: boolean, user: CurrentUser, club: ClubRecord): Promise<boolean> {
    const isMissing = emailFooterLive && !lotterySettingsOf(club)?.footerImageUrl;
    const banner = isMissing ? await this.loader.withLoader(() => this.banner.createBanner(club, user)) : {};
    if (!banner) return false;
    if (!(await this.clubRewards.changeLotterySettings(club.club, { emailFooterLive, ...banner })))
      return false;

    // If the club has already decided about its sponsors, that setting stays.
    if (emailFooterLive && club.sitesData?.sponsorsInEmail === undefined) {
      const folder = this.generalUtils.getDirectoryFromId(club.dravoVoucherId);
      if (folder) {
        await this.siteSettings.saveSiteSponsorsInEmail(folder);
      }
    }
    await this.publishSponsors(user, club);
    return true;
  }

  async publishSponsors(user: CurrentUser, club: ClubRecord): Promise<boolean> {
    await firstDefinedValue(this.sponsors.getViewAllSponsors());
    return this.sponsors.publishSponsors(user, club);
  }
}
