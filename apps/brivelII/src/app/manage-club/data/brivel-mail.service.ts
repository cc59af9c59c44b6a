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

/** What became of one e-mail. */
export interface MailStatsEntry {
  forwardEmail: ForwardedEmail;
  /** Missing when it can't be read. */
  items?: MailEventItem[];
  fromWs: 'statsScanner' | 'getEmailEventStats';
}

/** Reading the log of deliveries costs the server much. */
const CURRENT = 180_000;

/** The mails that a club sends, and who wants them. Without an answer it says nothing, and the console why. */
@Injectable({ providedIn: 'root' })
export class BrivelMailService {
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly wss = inject(WebsocketService);

  /** What the log said last, by the mark of the e-mail. */
  private readonly scanned = new Map<string, MailStatsEntry>();

  /** By member: how the mail of a team's address came to them. */
  getMailStatusMap(brivelMailAddress: string, from: number): Promise<Record<number, string> | undefined> {
    return this.quietly('getMailStatusMap', { brivelMailAddress, from });
  }

  /** What the club sent to members, and what else happened to them there. */
  async getBrivelEmailEvents(
    targetUserAccountId?: number,
    targetUserAccountIds?: number[],
  ): Promise<TimelineItem[] | false> {
    const asked = { targetUserAccountId, targetUserAccountIds };
    const answer = await this.quietly('getBrivelEmailEvents', asked);
    return !!answer && (answer.brivelEmailEvents ?? []);
  }

  async getBrivelMailEvents(asked: Request<'getBrivelMailEvents'>): Promise<EmailEventStat[] | undefined> {
    return (await this.quietly('getBrivelMailEvents', asked))?.brivelMailEvents;
  }

  /** Where the text of an e-mail is kept: empty when it isn't any more, false without an answer. */
  async getMailContent(forwardedEmailId: number): Promise<string | false> {
    const answer = await this.quietly('getMailContent', { forwardedEmailId });
    return !!answer && (answer.url ?? '');
  }

  /** A page of what the club sent to many, or to these members; undefined when it can't be read. */
  async getForwardedEmailsReports(
    offset = 0,
    getBrivelEmailEvents = false,
    targetUserAccountIds?: number[],
  ): Promise<ForwardedEmail[] | undefined> {
    const noOneToOnes = !targetUserAccountIds;
    const asked = { noOneToOnes, offset, getBrivelEmailEvents, targetUserAccountIds };
    const answer = await this.quietly('getForwardedEmailsReports', asked);
    return answer && (answer.emails ?? []);
  }

  /** E-mails by their marks, or those to a member; false for none. */
  async getForwardedEmails(
    targetUserAccountId?: number,
    brivelUuids?: string[],
  ): Promise<ForwardedEmail[] | false> {
    const answer = await this.quietly('getForwardedEmails', { brivelUuids, targetUserAccountId });
    return !!answer?.emails?.length && answer.emails;
  }

  /** What became of an e-mail, person by person. */
  async getEmailEventStats(email: ForwardedEmail | undefined): Promise<MailStatsEntry[] | undefined> {
    if (!email?.forwardedEmailId) return undefined;
    if (!email.targetSends) return this.statsScanner([email]);

    const { forwardedEmailId } = email;
    const answer = await this.quietly('getEmailEventStats', { forwardedEmailId });
    const items = answer?.emailEventStats?.map((row) => this.itemOf(row));
    if (items && email.webhookSpamComplaints > 0) {
      items.push(...(await this.complaintsOf(email)));
    }
    return [{ forwardEmail: email, fromWs: 'getEmailEventStats', ...(items && { items }) }];
  }

  /** Only the log of deliveries names who complained. */
  private async complaintsOf(email: ForwardedEmail): Promise<MailEventItem[]> {
    const [entry] = (await this.statsScanner([email])) ?? [];
    return entry?.items?.filter(({ event }) => event === 'complained') ?? [];
  }

  /**
   * The same of several, from the log of deliveries. Each is asked for once in three minutes. Marks the e-mails with the
   * time. Undefined when the log can't be read.
   */
  async statsScanner(emails: readonly ForwardedEmail[]): Promise<MailStatsEntry[] | undefined> {
    if (!emails.length) return undefined;

    const known: MailStatsEntry[] = [];
    const asked: ForwardedEmail[] = [];
    for (const email of emails) {
      const entry = this.scanned.get(email.brivelUuid ?? '');
      const isCurrent = (entry?.forwardEmail.statsLastScanned ?? 0) > Date.now() - CURRENT;
      if (entry && isCurrent) {
        known.push(entry);
      } else if (email.brivelUuid) {
        asked.push(email);
      }
    }
    if (!asked.length) return known;

    const brivelUuids = asked.flatMap(({ brivelUuid }) => brivelUuid ?? []);
    const answer = await this.quietly('statsScanner', { brivelUuids });
    return answer && [...known, ...this.sportEventsByBrivelId(answer.stats, asked)];
  }

  /** The lines of the log, each with its e-mail. */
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
        this.scanned.set(brivelUuid, entry);
      }
      return entry;
    });
  }

  getSubscriptionStatus(singleClub = false): Promise<Reply<'getSubscriptionStatus'> | undefined> {
    return this.quietly('getSubscriptionStatus', { singleClub });
  }

  /** Waits on the device for a connection. With `before`, as they were shown, what others changed since then stays. */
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
    return this.quietly('updateSubscribe', marks, { club });
  }

  /** Why nobody was written to, in words for administrators. */
  convertNoSendReason(reason: string | undefined): string {
    if (!reason) return '';
    const key = `clubTools.mail.reasons.${reason}`;
    const text = this.language.text(key);
    return text === key ? this.language.translateServerMessage(reason) : text;
  }

  private itemOf(row: EmailEventStat): MailEventItem {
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

  private async quietly<M extends Method>(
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
