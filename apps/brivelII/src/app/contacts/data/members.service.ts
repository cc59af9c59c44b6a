import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import { Environment } from '@common/environment';
import { isInCurrentSeason, isLive, labelsById } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Request } from '@common/wire/wire';
import { firstValueFrom } from 'rxjs';
import { ensureAddress } from './with-address';

/** If a message can't be sent within this time, it is dropped, because the person may have tried again. */
const MESSAGE_TIMEOUT_MS = 15_000;
const EMAIL_TIMEOUT_MS = 55_000;
const INVITATION_TEMPLATE_PATH = '/vel/templates/brivel/registration/inviteUser/multipleEmail/emailInvite';

/** The club's own texts for the email that invites people. */
interface InvitationTexts {
  first: string;
  second: string;
  action: string;
}

/** Loads all members of the club from the server, including those who aren't in the address book. */
@Service()
export class MembersService {
  private readonly http = inject(HttpService);
  private readonly loader = inject(LoaderService);
  private readonly socket = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly toasts = inject(ToastService);

  /** Returns all members, including deleted ones. Returns false if the server refuses, and tells the person why. */
  async getMembers(): Promise<Contact[] | false> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const request = this.socket.request('getMembers', { addressBookId }, { noDuplicates: true });
    const answer = await toastOnError(this.toasts, request);
    return answer ? answer.contacts.map(ensureAddress) : false;
  }

  /** Sends a push notification to members' phones. It opens a page of the app. */
  async sendDirectMessage(
    message: Omit<Request<'sendDirectMessage'>, 'userAccountIds'>,
    userAccountIds: number[],
  ): Promise<boolean> {
    const fields = { ...message, userAccountIds };
    const request = this.socket.request('sendDirectMessage', fields, { timeLimit: MESSAGE_TIMEOUT_MS });
    const answer = await toastOnError(this.toasts, request);
    return !!answer;
  }

  /** Emails a prepared page to members. Returns the ids of those who got it, or false if nobody did. */
  async sendEmailTemplate(mail: Request<'sendEmailTemplate'>): Promise<number[] | false> {
    const request = this.socket.request('sendEmailTemplate', mail, { timeLimit: EMAIL_TIMEOUT_MS });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;
    return answer.emailedUserAccountIds || false;
  }

  /**
   * Returns all members, and a second list of those in the given sections. An empty list of sections stands for all.
   */
  async getMembersInSections(
    sectionIds: number[],
    labels: ContactLabel[],
    knownMembers?: Contact[],
  ): Promise<{ allMembers: Contact[]; membersInSection: Contact[] } | false> {
    const allMembers = await this.getMembersOr(knownMembers);
    if (!allMembers) return false;
    if (!sectionIds.length) return { allMembers, membersInSection: allMembers };

    const isInSections = (label: ContactLabel) =>
      sectionIds.includes(label.contactLabelId) || sectionIds.includes(label.parentSectionContactLabelId);
    const currentLabels = labels.filter((label) => isLive(label) && isInCurrentSeason(label));
    const labelsInSections = labelsById(currentLabels.filter(isInSections));
    const membersInSection = allMembers.filter((member) =>
      member.addressLabels.some(
        (addressLabel) => isLive(addressLabel) && labelsInSections.has(addressLabel.contactLabelId),
      ),
    );
    return { allMembers, membersInSection };
  }

  /** Loads all members. Without a network, returns `knownMembers`. */
  private async getMembersOr(knownMembers?: Contact[]): Promise<Contact[] | false | undefined> {
    const request = this.getMembers();
    if (!knownMembers?.length) return request;

    const members = await resultUnlessOffline(request, () => this.loader.isConnected());
    return members === 'waits' ? knownMembers : members;
  }

  /** Returns the HTML of one of the server's emails. Returns false if it can't be loaded, and tells the person. */
  async getMessageTemplate(path: string): Promise<string | false> {
    try {
      return await firstValueFrom(this.http.absoluteGetText(`${Environment.webHost}${path}`));
    } catch (error) {
      console.warn('No template', path, error);
      void this.toasts.presentToast('contacts.noMailPreview');
      return false;
    }
  }

  /** Returns the HTML of the email that invites somebody to the club. */
  async createInvitationPreview(
    club: string,
    firstName: string,
    texts?: InvitationTexts,
  ): Promise<string | false> {
    const page = await this.getMessageTemplate(INVITATION_TEMPLATE_PATH);
    if (!page) return false;

    const [, template = ''] = /<body[^>]*>([^]*)<\/body>/.exec(page) ?? [];
    const body = texts ? replaceInvitationTexts(template, texts) : template;
    const fields: Record<string, string> = {
      clubName: escapeMarkup(club),
      firstName: escapeMarkup(firstName),
    };
    // The template contains placeholders such as "!{clubName}".
    return body.replace(/!\{(\w+)\}/g, (placeholder, name: string) => fields[name] ?? placeholder);
  }
}

function replaceInvitationTexts(template: string, texts: InvitationTexts): string {
  return template
    .replace(/<p id="first"[^>]*>[^]*?<\/p>/, () => paragraphHtml(texts.first))
    .replace(/<p id="second"[^>]*>[^]*?<\/p>/, () => paragraphHtml(texts.second))
    .replace(/<strong id="action">[^<]*/, () => `<strong>${escapeMarkup(texts.action)}`);
}

const paragraphHtml = (text: string) =>
  `<p style="margin-bottom:16px">${escapeMarkup(text).replaceAll('\n', '<br>')}</p>`;
