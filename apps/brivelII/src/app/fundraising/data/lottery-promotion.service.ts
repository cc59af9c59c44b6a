/*
 * Carries out what a club can do to promote its lottery: download printed papers, send one of two
 * emails, and switch the banner in its emails. Papers are filled in on the device from PDF
 * templates. An email is built from a template, previewed, sent and then recorded, in this order,
 * and a cancelled preview or a failed step ends the sequence early. Switching the banner may
 * create it first, and publishes the sponsors after the settings are saved. Many failures show a
 * toast or give an empty result, but unexpected errors are thrown on.
 */
import { inject, Service } from '@angular/core';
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
import type { LotteryPartnerData } from '@common/wire/fundraising';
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
  hexColourOrDefault,
  idsWithGuardians,
  prepText,
  webAddress,
} from './lottery-mail';
import { type PrintedClub, makeDirectDebitForm, makePoster } from './lottery-papers';

const PDF_FOLDER = '/drills/Other/email/week/pdf';

const PDF_TYPE = 'application/pdf';
/**
 * The longer side of the converted crest, in pixels. It limits the size of the picture that is
 * embedded in the PDF.
 */
const MAX_CREST_PIXELS = 512;
/**
 * The two templates come from different places: this path is passed to the members service, while
 * the marketing path is appended to the static directory and fetched as a text file.
 */
const CLUB_EMAIL_TEMPLATE = '/vel/templates/brivel/lottery/clubEmail';
const MARKETING_EMAIL_TEMPLATE = '/brivel/email-template/lottery-marketing.html';

export type LotteryEmailKind = 'club' | 'marketing';

/** The attributes of the club that store when each email was last sent. */
export const sentAttributeNames = {
  club: 'sentClubLottery',
  marketing: 'sentMarketingClubLottery',
} as const;

/** Helps a club to promote its lottery with posters, emails and a banner. */
@Service()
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

  async downloadPoster(club: ClubRecord, qrCode: string): Promise<void> {
    // The first name is that of the template on the server, and the second is the name of the
    // saved file. The arrow function adds the QR code, which downloadDocument knows nothing about.
    await this.downloadDocument('LotteryPoster.pdf', 'Lottery_Poster.pdf', club, (template, printedClub) =>
      makePoster(template, printedClub, qrCode),
    );
  }

  async downloadDirectDebitForm(club: ClubRecord): Promise<void> {
    await this.downloadDocument('blankLotteryDD.pdf', 'Lottery_DD_Form.pdf', club, makeDirectDebitForm);
  }

  /** Fills in a template with the club's data, and downloads the result. Shows a toast if that fails. */
  private async downloadDocument(
    templateName: string,
    fileName: string,
    club: ClubRecord,
    fillIn: (template: ArrayBuffer, printedClub: PrintedClub) => Promise<Uint8Array>,
  ): Promise<void> {
    // All steps are in one function so that the loader covers everything from fetching the
    // template to saving the file.
    const createAndDownload = async () => {
      const template = await fetchPdfTemplate(templateName);
      // A crest that can't be loaded gives undefined and not an error, so the paper is still
      // created, without the crest.
      const crest = await this.loadCrest(club);
      const document = await fillIn(template, { title: club.title, bgColor: club.branding?.bgColor, crest });
      // A Uint8Array can be a view of a larger buffer. The copy made by slice has a buffer of
      // exactly its own length: a view of 10 bytes in a buffer of 16 gives a file of 10 bytes.
      const file = new Blob([document.slice().buffer], { type: PDF_TYPE });
      await this.files.save(fileName, file, PDF_TYPE);
    };
    try {
      await this.loader.withLoader(createAndDownload);
    } catch (error) {
      // The fetch function rejects with a TypeError if the network fails, and fetchPdfTemplate
      // throws the same type for a bad status. Together with a time-out, these lead to the toast;
      // other errors are thrown on.
      if (!(error instanceof TypeError) && !(error instanceof TimeOutError)) throw error;
      console.warn(fileName, error);
      void this.toasts.presentToast('fundraising.promote.noPaper');
    }
  }

  /** Returns the club's crest as a PNG file, because PDFs can't contain all types of images. */
  private async loadCrest(club: ClubRecord): Promise<ArrayBuffer | undefined> {
    // An undefined address means that there is no crest to show, so this isn't logged as a
    // failure.
    const address = crestAddressOf(club);
    if (!address) return undefined;
    try {
      return await convertToPng(toProxyUrl(address));
    } catch (error) {
      console.warn('embedPng', error);
      return undefined;
    }
  }

  /**
   * Shows a preview of the email and lets the user send it. Returns the new record of when it was sent, or undefined if
   * it wasn't. `lastSent` is the previous record.
   */
  async sendEmail(
    kind: LotteryEmailKind,
    user: CurrentUser,
    club: ClubRecord,
    lastSent: UserAttribute | undefined,
  ): Promise<UserAttribute | undefined> {
    // The loader covers only the preparation, so it has ended before the preview opens and waits
    // for the user.
    const email = await this.loader.withLoader(() => this.prepareEmail(kind, club));
    if (!email) return undefined;

    const { members, subject, page } = email;
    const recipients = findLotteryEmailRecipients(members);
    const answer = await this.showPreview(subject, page, recipients.length);
    if (!answer) return undefined;

    const isTest = answer === 'test';
    // A test goes only to the current user. Otherwise the guardians are added to the recipients
    // without duplicates: recipients 1 and 9, where 1 has the guardian 5, give the ids 1, 9 and 5.
    const recipientIds = isTest
      ? [user.userAccountId]
      : idsWithGuardians(recipients, members, club.addressBookId);
    const isSent = await this.actuallySendNow(recipientIds, subject, page);
    // A test isn't recorded, so it doesn't count as having sent the email to the members. The
    // caller keeps its previous record when it gets undefined.
    if (!isSent || isTest) return undefined;

    return this.storeSendingTime(kind, club, lastSent);
  }

  private async prepareEmail(kind: LotteryEmailKind, club: ClubRecord) {
    // Neither request depends on the other, so they run at the same time. If either gives no
    // result, no preview is shown.
    const [members, completePage] = await Promise.all([
      this.members.getMembers(),
      this.createEmailPage(kind, club),
    ]);
    if (!members || !completePage) return undefined;

    // Only the part from the body tag onwards is kept for the marketing email. The preview and the
    // sent email both use this shortened page.
    const page = kind === 'marketing' ? extractBody(completePage) : completePage;
    return { members, page, subject: `Support your club || ${club.title}` };
  }

  /** Shows exactly what will be sent. Returns undefined if the user cancels. */
  private showPreview(subject: string, page: string, recipientCount: number) {
    // Sending to members is offered only if there is at least one recipient, whereas a test is
    // possible even with none.
    const inputs = {
      subject,
      html: page,
      showSend: recipientCount > 0,
      showTest: true,
      sendMessage: this.language.text('fundraising.promote.to', { count: recipientCount }),
    };
    return this.modals.open(mailPreview, inputs, { cssClass: 'fullHeightDesktop width640' });
  }

  private async storeSendingTime(
    kind: LotteryEmailKind,
    { dravoVoucherId }: ClubRecord,
    lastSent: UserAttribute | undefined,
  ): Promise<UserAttribute | undefined> {
    // With the id of the previous record, the same attribute is saved again; -1 stands for a club
    // that has none yet. The user id is 0 because the record belongs to the club, and the value
    // itself contains no time.
    const savedAttribute = await this.attributes.record({
      attributeId: lastSent?.attributeId ?? -1,
      userAccountId: 0,
      dravoVoucherId,
      created: -1,
      edited: -1,
      name: sentAttributeNames[kind],
      value: 'true',
    });
    return savedAttribute || undefined;
  }

  /** Returns the email's HTML, or false if its template can't be loaded. */
  private createEmailPage(kind: LotteryEmailKind, club: ClubRecord): Promise<string | false> {
    return kind === 'club' ? this.createClubEmail(club) : this.createMarketingEmail(club);
  }

  private async createClubEmail(club: ClubRecord): Promise<string | false> {
    const template = await this.members.getMessageTemplate(CLUB_EMAIL_TEMPLATE);
    if (!template) return false;

    // The keys must match the text of the template exactly, including the exclamation mark. A club
    // without a ticket page gets an empty link, and fillTemplate escapes each value.
    return fillTemplate(template, {
      '!lotteryLink': ticketPageOf(club) ?? '',
      '!clubColour': hexColourOrDefault(club.branding?.bgColor),
      '!clubTitle': club.title,
      '!logo': webAddress(toMediaUrl(club.groupIcon)),
    });
  }

  private async createMarketingEmail(club: ClubRecord): Promise<string | false> {
    const lotterySettings = lotterySettingsOf(club);
    if (!lotterySettings) return false;
    try {
      const template = await this.fetchTextFile(`${Environment.staticDir}${MARKETING_EMAIL_TEMPLATE}`);
      // The colour '#ff0000' serves as a placeholder too: wherever the template contains it, the
      // club's highlight colour is inserted. The search is case-sensitive, so '#FF0000' would stay
      // red.
      return fillTemplate(template, {
        '[clublotterylink]': ticketPageOf(club) ?? '',
        '[heroImageUrl]': webAddress(lotterySettings.emailImageUrl),
        '#ff0000': hexColourOrDefault(club.branding?.highlight),
      });
    } catch {
      void this.toasts.presentToast('fundraising.promote.noMail');
      return false;
    }
  }

  /**
   * Logs a failure and then throws it again, so the caller decides what the user sees.
   * createMarketingEmail answers with a toast.
   */
  async fetchTextFile(address: string): Promise<string> {
    try {
      return await firstValueFrom(this.http.absoluteGetText(address));
    } catch (error) {
      console.warn('Error fetching text file:', error);
      throw error;
    }
  }

  /** Sends the email, and says to how many people. Returns false if that failed. */
  private async actuallySendNow(userAccountIds: number[], subject: string, page: string): Promise<boolean> {
    // The plain text is derived from the same page as the HTML, so both versions have the same
    // content.
    const email = { userAccountIds, emailSubject: subject, emailHTML: page, emailText: prepText(page) };
    const reachedMembers = await this.loader.withLoader(
      () => this.members.sendEmailTemplate(email),
      MINUTE_MS,
    );
    // Only a missing result counts as a failure. An empty list is truthy, so it would be reported
    // as sent to 0 people.
    if (!reachedMembers) {
      void this.toasts.presentToast('fundraising.promote.notSent');
      return false;
    }
    const count = reachedMembers.length;
    void this.toasts.presentToast(this.language.text('fundraising.promote.sent', { count }));
    return true;
  }

  /** Turns the banner in the club's emails on or off. Returns false if that failed. */
  async switchEmailBanner(emailFooterLive: boolean, user: CurrentUser, club: ClubRecord): Promise<boolean> {
    // Only the settings that change are passed on. Switching off sends just emailFooterLive, while
    // switching on without a stored picture also sends the banner's id and address.
    let settings: LotteryPartnerData = { emailFooterLive };
    const needsNewBanner = emailFooterLive && !lotterySettingsOf(club)?.footerImageUrl;
    if (needsNewBanner) {
      const banner = await this.loader.withLoader(() => this.banner.createBanner(club, user));
      // Nothing has been saved at this point, so the switch keeps its old state if the banner
      // can't be created.
      if (!banner) return false;
      settings = { ...settings, ...banner };
    }
    const isSaved = await this.clubRewards.changeLotterySettings(club.club, settings);
    if (!isSaved) return false;

    // A stored false is a decision too and must be respected. Only undefined means that the club
    // has never chosen, and then switching the banner on also shows the sponsors.
    const hasDecidedAboutSponsors = club.sitesData?.sponsorsInEmail !== undefined;
    if (emailFooterLive && !hasDecidedAboutSponsors) {
      await this.showSponsorsInEmails(club);
    }
    // This comes last so that the settings saved above are in place. Its result isn't used,
    // because the return value tells only whether the lottery settings were saved.
    await this.publishSponsors(user, club);
    return true;
  }

  private async showSponsorsInEmails({ dravoVoucherId }: ClubRecord): Promise<void> {
    const folder = this.generalUtils.getDirectoryFromId(dravoVoucherId);
    if (folder) {
      await this.siteSettings.saveSiteSponsorsInEmail(folder);
    }
  }

  async publishSponsors(user: CurrentUser, club: ClubRecord): Promise<boolean> {
    // Publishing starts only when this wait is over; if it fails, nothing is published.
    await firstDefinedValue(this.sponsors.getViewAllSponsors());
    return this.sponsors.publishSponsors(user, club);
  }
}

async function fetchPdfTemplate(name: string): Promise<ArrayBuffer> {
  const response = await fetch(`${Environment.staticDir}${PDF_FOLDER}/${name}`);
  // A response such as 404 doesn't make fetch reject. Without this check, an error page would be
  // passed on as a PDF template.
  if (!response.ok) throw new TypeError(`${name} answers ${response.status}`);
  return response.arrayBuffer();
}

/** Returns undefined if the club shows no logo, or if its address isn't safe. */
function crestAddressOf({ branding, groupIcon }: ClubRecord): string | undefined {
  // The logo only tells whether the club shows one; the address itself comes from the group icon,
  // so both are needed.
  if (!branding?.logo || !groupIcon) return undefined;
  const address = toMediaUrl(groupIcon);
  // The slash after the origin matters: without it, a longer host name that starts with the same
  // text would match as well.
  const isSafe = address.startsWith('https:') || address.startsWith(`${location.origin}/`);
  return isSafe ? address : undefined;
}

async function convertToPng(address: string): Promise<ArrayBuffer | undefined> {
  const picture = new Image();
  // This must be set before the address, because that starts the download. Without it, a picture
  // from another origin would block the canvas from being exported.
  picture.crossOrigin = 'anonymous';
  picture.src = address;
  // Waits until the picture can be drawn and its natural size is known. It rejects for a broken
  // picture, which loadCrest turns into undefined.
  await picture.decode();

  const canvas = document.createElement('canvas');
  const { naturalWidth, naturalHeight } = picture;
  // Scales the longer side to exactly 512 and keeps the proportions: 1024 by 512 becomes 512 by
  // 256. Smaller pictures are enlarged, so 256 by 128 gives the same size.
  const scale = MAX_CREST_PIXELS / Math.max(naturalWidth, naturalHeight);
  canvas.width = naturalWidth * scale;
  canvas.height = naturalHeight * scale;
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
  // The canvas reports its result through a callback, with null if it can't create the file. The
  // crest is then undefined.
  const file = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  return file?.arrayBuffer();
}
