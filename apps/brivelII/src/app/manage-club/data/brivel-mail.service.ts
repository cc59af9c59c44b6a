import { inject, Injectable } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { MailAddress, TimelineItem } from '@common/wire/manage-club';
import type { Reply } from '@common/wire/wire';

/** The mails that a club sends, and who wants them. Without an answer it says nothing, and the console why. */
@Injectable({ providedIn: 'root' })
export class BrivelMailService {
  private readonly wss = inject(WebsocketService);

  /** What the club sent to a member, and what else happened to them there. */
  async getBrivelEmailEvents(targetUserAccountId: number): Promise<TimelineItem[]> {
    const request = this.wss.request('getBrivelEmailEvents', { targetUserAccountId });
    return (await quietly('getBrivelEmailEvents', request))?.brivelEmailEvents ?? [];
  }

  /** Where the text of an e-mail is kept, or false. */
  async getMailContent(forwardedEmailId: number): Promise<string | false> {
    const request = this.wss.request('getMailContent', { forwardedEmailId });
    return (await quietly('getMailContent', request))?.url || false;
  }

  getSubscriptionStatus(singleClub = false): Promise<Reply<'getSubscriptionStatus'> | undefined> {
    return quietly('getSubscriptionStatus', this.wss.request('getSubscriptionStatus', { singleClub }));
  }

  async updateSubscribe(
    addresses: MailAddress[],
    stopBrivelMarketing: boolean,
    stopBrivelNotification: boolean,
    targetUserAccountId: number,
    singleClub = false,
  ): Promise<object | undefined> {
    if (!addresses.length) return undefined;
    const request = this.wss.request('updateSubscribe', {
      addresses: Object.fromEntries(addresses.map((address) => [address.id, address])),
      stopBrivelMarketing,
      stopBrivelNotification,
      targetUserAccountId,
      returnData: false,
      singleClub,
    });
    return quietly('updateSubscribe', request);
  }
}

async function quietly<T>(method: string, answer: Promise<T>): Promise<T | undefined> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    console.warn(method, 'failed', error.message);
    return undefined;
  }
}
