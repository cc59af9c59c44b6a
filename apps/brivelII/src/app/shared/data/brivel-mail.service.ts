import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { RequestError, type RequestOptions, WebsocketService } from '@app/session/data/websocket.service';
import type {
  EmailEventStat,
  ForwardedEmail,
  MailAddress,
  MailEventItem,
  ScannedStats,
  TimelineItem,
} from '@common/wire/manage-club';
import type { Method, Reply, Request } from '@common/wire/wire';

/** An email with what happened to it for each recipient. */
export interface MailStatsEntry {
  forwardEmail: ForwardedEmail;
  /** What happened to the email. Undefined if the details can't be loaded. */
  items?: MailEventItem[];
  fromWs: 'statsScanner' | 'getEmailEventStats';
}

/** The delivery log is read at most once within this time, because reading it is a lot of work for the server. */
const LOG_CACHE_MS = 180_000;

const MAX_REASON_LENGTH = 16;

/**
 * Loads reports about the emails that a club sends, and saves who wants to get them. If a request fails, there is only
 * a message in the console.
 */
@Service()
export class BrivelMailService {
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly socket = inject(WebsocketService);

  /** The last result from the delivery log, by the email's `brivelUuid`. */
  private readonly loggedEntries = new Map<string, MailStatsEntry>();

  /** For each member, what happened to the emails to a team's address. */
  getMailStatusMap(brivelMailAddress: string, from: number): Promise<Record<number, string> | undefined> {
    return this.requestOrUndefined('getMailStatusMap', { brivelMailAddress, from });
  }

  /** The emails that the club has sent to members, and other events in their history. False if the request fails. */
  async getBrivelEmailEvents(
    targetUserAccountId?: number,
    targetUserAccountIds?: number[],
  ): Promise<TimelineItem[] | false> {
    const fields = { targetUserAccountId, targetUserAccountIds };
    const reply = await this.requestOrUndefined('getBrivelEmailEvents', fields);
    if (!reply) return false;
    return reply.brivelEmailEvents ?? [];
  }

  async getBrivelMailEvents(fields: Request<'getBrivelMailEvents'>): Promise<EmailEventStat[] | undefined> {
    const reply = await this.requestOrUndefined('getBrivelMailEvents', fields);
    return reply?.brivelMailEvents;
  }

  /** The URL of an email's text. Empty if the text isn't stored any more, and false if the request fails. */
  async getMailContent(forwardedEmailId: number): Promise<string | false> {
    const reply = await this.requestOrUndefined('getMailContent', { forwardedEmailId });
    if (!reply) return false;
    return reply.url ?? '';
  }

  /**
   * A page of the emails that the club has sent to many people, or to the given members. Undefined if the request
   * fails.
   */
  async getForwardedEmailsReports(
    offset = 0,
    getBrivelEmailEvents = false,
    targetUserAccountIds?: number[],
  ): Promise<ForwardedEmail[] | undefined> {
    const noOneToOnes = !targetUserAccountIds;
    const fields = { noOneToOnes, offset, getBrivelEmailEvents, targetUserAccountIds };
    const reply = await this.requestOrUndefined('getForwardedEmailsReports', fields);
    if (!reply) return undefined;
    return reply.emails ?? [];
  }

  /** Emails by their `brivelUuid`, or those to one member. Returns false if there are none. */
  async getForwardedEmails(
    targetUserAccountId?: number,
    brivelUuids?: string[],
  ): Promise<ForwardedEmail[] | false> {
    const reply = await this.requestOrUndefined('getForwardedEmails', { brivelUuids, targetUserAccountId });
    const emails = reply?.emails ?? [];
    return emails.length > 0 ? emails : false;
  }

  /** What happened to an email for each recipient. */
  async getEmailEventStats(email: ForwardedEmail | undefined): Promise<MailStatsEntry[] | undefined> {
    if (!email?.forwardedEmailId) return undefined;
    const hasReport = !!email.targetSends;
    if (!hasReport) return this.statsScanner([email]);

    const { forwardedEmailId } = email;
    const reply = await this.requestOrUndefined('getEmailEventStats', { forwardedEmailId });
    const entry: MailStatsEntry = { forwardEmail: email, fromWs: 'getEmailEventStats' };
    const rows = reply?.emailEventStats;
    if (!rows) return [entry];

    entry.items = rows.map((row) => this.toMailEventItem(row));
    if (email.webhookSpamComplaints > 0) {
      const complaints = await this.loadComplaints(email);
      entry.items.push(...complaints);
    }
    return [entry];
  }

  /** Loads who has reported the email as spam. Only the delivery log contains their names. */
  private async loadComplaints(email: ForwardedEmail): Promise<MailEventItem[]> {
    const entries = await this.statsScanner([email]);
    const items = entries?.[0]?.items ?? [];
    return items.filter(({ event }) => event === 'complained');
  }

  /**
   * Looks up in the delivery log what happened to several emails for each recipient. Reads the log for an email at most
   * once in three minutes. Returns undefined if the log can't be read.
   */
  async statsScanner(emails: readonly ForwardedEmail[]): Promise<MailStatsEntry[] | undefined> {
    if (!emails.length) return undefined;

    const currentEntries: MailStatsEntry[] = [];
    const emailsToRead: ForwardedEmail[] = [];
    for (const email of emails) {
      const entry = this.loggedEntries.get(email.brivelUuid ?? '');
      const lastReadAt = entry?.forwardEmail.statsLastScanned ?? 0;
      const isCurrent = lastReadAt > Date.now() - LOG_CACHE_MS;
      if (entry && isCurrent) {
        currentEntries.push(entry);
      } else if (email.brivelUuid) {
        emailsToRead.push(email);
      }
    }
    if (!emailsToRead.length) return currentEntries;

    const brivelUuids = emailsToRead.flatMap(({ brivelUuid }) => brivelUuid ?? []);
    const reply = await this.requestOrUndefined('statsScanner', { brivelUuids });
    if (!reply) return undefined;
    return [...currentEntries, ...this.sportEventsByBrivelId(reply.stats, emailsToRead)];
  }

  /** Adds to each email what happened to it: for example, that it was delivered or opened. */
  sportEventsByBrivelId(
    stats: ScannedStats | undefined,
    emails: readonly ForwardedEmail[] = [],
  ): MailStatsEntry[] {
    if (!stats?.events?.length) return [];

    const logLines = stats.events.flatMap(({ items }) => items);
    return emails.map((forwardEmail) => {
      const { brivelUuid } = forwardEmail;
      const items = logLines.filter(({ tags }) => !!brivelUuid && tags.includes(brivelUuid));
      const entry: MailStatsEntry = { forwardEmail, items, fromWs: 'statsScanner' };
      if (brivelUuid) {
        forwardEmail.statsLastScanned = Date.now();
        this.loggedEntries.set(brivelUuid, entry);
      }
      return entry;
    });
  }

  getSubscriptionStatus(singleClub = false): Promise<Reply<'getSubscriptionStatus'> | undefined> {
    return this.requestOrUndefined('getSubscriptionStatus', { singleClub });
  }

  /**
   * Changes which emails somebody wants to get. The request waits on the device for a network. `before` contains the
   * addresses as they were shown, so that other people's changes are kept.
   */
  async updateSubscribe(
    addresses: MailAddress[],
    stopBrivelMarketing: boolean,
    stopBrivelNotification: boolean,
    targetUserAccountId: number,
    singleClub = false,
    before?: MailAddress[],
  ): Promise<object | undefined> {
    if (!addresses.length) return undefined;

    const fields: Request<'updateSubscribe'> = {
      addresses: addressesById(addresses),
      stopBrivelMarketing,
      stopBrivelNotification,
      targetUserAccountId,
      singleClub,
      returnData: false,
    };
    if (before) {
      fields.before = addressesById(before);
    }
    const { club } = this.clubs.getCurrentClub();
    return this.requestOrUndefined('updateSubscribe', fields, { club });
  }

  /** Explains to administrators why an email wasn't sent. */
  convertNoSendReason(reason: string | undefined): string {
    if (!reason) return '';
    const key = `clubTools.mail.reasons.${reason}`;
    const text = this.language.text(key);
    const hasText = text !== key;
    return hasText ? text : this.language.translateServerMessage(reason);
  }

  /** Converts a row of a report to the form that the delivery log has. */
  private toMailEventItem(row: EmailEventStat): MailEventItem {
    const { userAccountId, obscuredUserName, tags, created, noSendReason } = row;
    const description = this.convertNoSendReason(noSendReason);
    const item: MailEventItem = {
      id: String(row.brivelMailEventId),
      event: 'email',
      timestamp: created,
      userAccountId,
      obscuredUserName,
      tags,
      checked: false,
      reason: description.slice(0, MAX_REASON_LENGTH),
      opened: !!row.latestOpen,
      failed: !!row.permanentFail,
    };
    if (noSendReason) {
      item.deliveryStatus = {
        code: 0,
        description,
        message: noSendReason,
        retrySeconds: 0,
        attemptNo: 0,
        sessionSeconds: 0,
      };
    }
    return item;
  }

  /** Sends a request. If it fails, returns undefined, with a message in the console. */
  private async requestOrUndefined<M extends Method>(
    method: M,
    fields: Request<M>,
    options?: RequestOptions,
  ): Promise<Reply<M> | undefined> {
    try {
      return await this.socket.request(method, fields, options);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn(method, 'failed', error.message);
      return undefined;
    }
  }
}

function addressesById(addresses: readonly MailAddress[]): Record<number, MailAddress> {
  return Object.fromEntries(addresses.map((address) => [address.id, address]));
}
