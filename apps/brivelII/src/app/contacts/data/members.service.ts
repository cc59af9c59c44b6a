import { inject, Injectable } from '@angular/core';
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
import { withAddress } from './with-address';

/**
 * The time limits in milliseconds. After them, a request must not be sent any more, because the person may have tried
 * again.
 */
const PATIENCE = 15_000;
const PATIENCE_FOR_MAIL = 55_000;
const INVITATION = '/vel/templates/brivel/registration/inviteUser/multipleEmail/emailInvite';

/** Loads all members of the club from the server, including those who aren't in the address book. */
@Injectable({ providedIn: 'root' })
export class MembersService {
  private readonly http = inject(HttpService);
  private readonly loader = inject(LoaderService);
  private readonly wss = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly toasts = inject(ToastService);

  /** Returns all members, including deleted ones. Returns false if the server refuses, and tells the person why. */
  async getMembers(): Promise<Contact[] | false> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const request = this.wss.request('getMembers', { addressBookId }, { noDuplicates: true });
    const answer = await toastOnError(this.toasts, request);
    return answer && answer.contacts.map(withAddress);
  }

  /** Sends a push notification to members' phones. It opens a page of the app. */
  async sendDirectMessage(
    message: Omit<Request<'sendDirectMessage'>, 'userAccountIds'>,
    userAccountIds: number[],
  ): Promise<boolean> {
    const sent = { ...message, userAccountIds };
    const request = this.wss.request('sendDirectMessage', sent, { timeLimit: PATIENCE });
    return !!(await toastOnError(this.toasts, request));
  }

  /** Emails a prepared page to members. Returns the ids of those who got it, or false if nobody did. */
  async sendEmailTemplate(mail: Request<'sendEmailTemplate'>): Promise<number[] | false> {
    const request = this.wss.request('sendEmailTemplate', mail, { timeLimit: PATIENCE_FOR_MAIL });
    const answer = await toastOnError(this.toasts, request);
    return (answer && answer.emailedUserAccountIds) || false;
  }

  /**
   * Returns all members, and those in the given sections. An empty list stands for all sections. Without a network, it
   * uses the members whom the device knows.
   */
  async getMembersInSections(
    sectionIds: number[],
    labels: ContactLabel[],
    known?: Contact[],
  ): Promise<{ allMembers: Contact[]; membersInSection: Contact[] } | false> {
    const asked = this.getMembers();
    const found = known?.length
      ? await resultUnlessOffline(asked, () => this.loader.isConnected())
      : await asked;
    const allMembers = found === 'waits' ? known : found;
    if (!allMembers) return false;
    if (!sectionIds.length) return { allMembers, membersInSection: allMembers };

    const within = labelsById(
      labels.filter(
        (label) =>
          isLive(label) &&
          isInCurrentSeason(label) &&
          [label.contactLabelId, label.parentSectionContactLabelId].some((id) => sectionIds.includes(id)),
      ),
    );
    const membersInSection = allMembers.filter(({ addressLabels }) =>
      addressLabels.some((place) => isLive(place) && within.has(place.contactLabelId)),
    );
    return { allMembers, membersInSection };
  }

  /** The HTML of one of the server's emails. Returns false if it can't be loaded, and tells the person. */
  async getMessageTemplate(path: string): Promise<string | false> {
    try {
      return await firstValueFrom(this.http.absoluteGetText(`${Environment.webHost}${path}`));
    } catch (error) {
      console.warn('No template', path, error);
      void this.toasts.presentToast('contacts.noMailPreview');
      return false;
    }
  }

  /** The email that invites somebody to the club, as they will see it. */
  async getInvitation(
    club: string,
    firstName: string,
    text?: { first: string; second: string; action: string },
  ): Promise<string | false> {
    const page = await this.getMessageTemplate(INVITATION);
    if (!page) return false;

    const [, body = ''] = /<body[^>]*>([^]*)<\/body>/.exec(page) ?? [];
    const [first, second] = text ? [text.first, text.second].map(paragraph) : [];
    const fields: Record<string, string> = {
      clubName: escapeMarkup(club),
      firstName: escapeMarkup(firstName),
    };
    return body
      .replace(/<p id="first"[^>]*>[^]*?<\/p>/, (own) => first ?? own)
      .replace(/<p id="second"[^>]*>[^]*?<\/p>/, (own) => second ?? own)
      .replace(/<strong id="action">[^<]*/, (own) => (text ? `<strong>${escapeMarkup(text.action)}` : own))
      .replace(/!\{(\w+)\}/g, (merge, name: string) => fields[name] ?? merge);
  }
}

const paragraph = (text: string) =>
  `<p style="margin-bottom:16px">${escapeMarkup(text).replaceAll('\n', '<br>')}</p>`;
