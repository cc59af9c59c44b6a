import { inject, Injectable } from '@angular/core';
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

/**
 * Loads reports about the emails that a club sends, and saves who wants to get them. If a request fails, there is only
 * a message in the console.
 */
@Injectable({ providedIn: 'root' })
export class BrivelMailService {
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly wss = inject(WebsocketService);

  /** The last result from the delivery log, by the email's `brivelUuid`. */
  private readonly loggedEntries = new Map<string, MailStatsEntry>();

  /** For each member, what happened to the emails to a team's address. */
  getMailStatusMap(brivelMailAddress: string, from: number): Promise<Record<number, string> | undefined> {
    return this.requestOrUndefined('getMailStatusMap', { brivelMailAddress, from });
  }

  /** The emails that the club has sent to members, and other events in their history. */
  async getBrivelEmailEvents(
    targetUserAccountId?: number,
    targetUserAccountIds?: number[],
  ): Promise<TimelineItem[] | false> {
    const asked = { targetUserAccountId, targetUserAccountIds };
    const answer = await this.requestOrUndefined('getBrivelEmailEvents', asked);
    return !!answer && (answer.brivelEmailEvents ?? []);
  }

  async getBrivelMailEvents(asked: Request<'getBrivelMailEvents'>): Promise<EmailEventStat[] | undefined> {
    return (await this.requestOrUndefined('getBrivelMailEvents', asked))?.brivelMailEvents;
  }

  /** The URL of an email's text. Empty if the text isn't stored any more, and false if the request fails. */
  async getMailContent(forwardedEmailId: number): Promise<string | false> {
    const answer = await this.requestOrUndefined('getMailContent', { forwardedEmailId });
    return !!answer && (answer.url ?? '');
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
    const asked = { noOneToOnes, offset, getBrivelEmailEvents, targetUserAccountIds };
    const answer = await this.requestOrUndefined('getForwardedEmailsReports', asked);
    return answer && (answer.emails ?? []);
  }

  /** Emails by their `brivelUuid`, or those to one member. Returns false if there are none. */
  async getForwardedEmails(
    targetUserAccountId?: number,
    brivelUuids?: string[],
  ): Promise<ForwardedEmail[] | false> {
    const answer = await this.requestOrUndefined('getForwardedEmails', { brivelUuids, targetUserAccountId });
    return !!answer?.emails?.length && answer.emails;
  }

  /** What happened to an email for each recipient. */
  async getEmailEventStats(email: ForwardedEmail | undefined): Promise<MailStatsEntry[] | undefined> {
    if (!email?.forwardedEmailId) return undefined;
    if (!email.targetSends) return this.statsScanner([email]);

    const { forwardedEmailId } = email;
    const answer = await this.requestOrUndefined('getEmailEventStats', { forwardedEmailId });
    const items = answer?.emailEventStats?.map((row) => this.toMailEventItem(row));
    if (items && email.webhookSpamComplaints > 0) {
      items.push(...(await this.loadComplaints(email)));
    }
    return [{ forwardEmail: email, fromWs: 'getEmailEventStats', ...(items && { items }) }];
  }

  /** Loads who has reported the email as spam. Only the delivery log contains their names. */
  private async loadComplaints(email: ForwardedEmail): Promise<MailEventItem[]> {
    const [entry] = (await this.statsScanner([email])) ?? [];
    return entry?.items?.filter(({ event }) => event === 'complained') ?? [];
  }

  /**
   * Looks up in the delivery log what happened to several emails for each recipient. Reads the log for an email at most
   * once in three minutes. Returns undefined if the log can't be read.
   */
  async statsScanner(emails: readonly ForwardedEmail[]): Promise<MailStatsEntry[] | undefined> {
    if (!emails.length) return undefined;

    const known: MailStatsEntry[] = [];
    const asked: ForwardedEmail[] = [];
    for (const email of emails) {
      const entry = this.loggedEntries.get(email.brivelUuid ?? '');
      const isCurrent = (entry?.forwardEmail.statsLastScanned ?? 0) > Date.now() - LOG_CACHE_MS;
      if (entry && isCurrent) {
        known.push(entry);
      } else if (email.brivelUuid) {
        asked.push(email);
      }
    }
    if (!asked.length) return known;

    const brivelUuids = asked.flatMap(({ brivelUuid }) => brivelUuid ?? []);
    const answer = await this.requestOrUndefined('statsScanner', { brivelUuids });
    return answer && [...known, ...this.sportEventsByBrivelId(answer.stats, asked)];
  }

  /** Assigns the lines of the log to their emails. */
  sportEventsByBrivelId(
    stats: ScannedStats | undefined,
    emails: readonly ForwardedEmail[] = [],
  ): MailStatsEntry[] {
    if (!stats?.events?.length) return [];
    const lines = stats.events.flatMap(({ items }) => items);
    return emails.map((forwardEmail) => {
      const { brivelUuid } = forwardEmail;
      const items = lines.filter(({ tags }) => !!brivelUuid && tags.includes(brivelUuid));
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
    const { club } = this.clubs.getCurrentClub();
    const byId = (list: MailAddress[]) => Object.fromEntries(list.map((address) => [address.id, address]));
    const marks = {
      addresses: byId(addresses),
      ...(before && { before: byId(before) }),
      stopBrivelMarketing,
      stopBrivelNotification,
      targetUserAccountId,
      singleClub,
      returnData: false as const,
    };
    return this.requestOrUndefined('updateSubscribe', marks, { club });
  }

  /** Explains to administrators why an email wasn't sent. */
  convertNoSendReason(reason: string | undefined): string {
    if (!reason) return '';
    const key = `clubTools.mail.reasons.${reason}`;
    const text = this.language.text(key);
    return text === key ? this.language.translateServerMessage(reason) : text;
  }

  private toMailEventItem(row: EmailEventStat): MailEventItem {
    const { userAccountId, obscuredUserName, tags, created, noSendReason } = row;
    const description = this.convertNoSendReason(noSendReason);
    return {
      id: String(row.brivelMailEventId),
      event: 'email',
      timestamp: created,
      userAccountId,
      obscuredUserName,
      tags,
      checked: false,
      reason: description.slice(0, 16),
      opened: !!row.latestOpen,
      failed: !!row.permanentFail,
      ...(noSendReason && {
        deliveryStatus: {
          code: 0,
          description,
          message: noSendReason,
          retrySeconds: 0,
          attemptNo: 0,
          sessionSeconds: 0,
        },
      }),
    };
  }

  private async requestOrUndefined<M extends Method>(
    method: M,
    fields: Request<M>,
    options?: RequestOptions,
  ): Promise<Reply<M> | undefined> {
    try {
      return await this.wss.request(method, fields, options);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn(method, 'failed', error.message);
      return undefined;
    }
  }
}
