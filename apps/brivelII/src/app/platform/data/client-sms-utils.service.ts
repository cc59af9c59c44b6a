import { Service } from '@angular/core';

interface CodeReply {
  clientShouldSMS?: boolean;
  /** The number of digits in the code. */
  aLen?: number;
  sentEmail?: boolean;
  previousCodeRequest?: number;
  emailOnly?: boolean;
}

type PhoneNumber = { internationalNumber?: string; e164Number?: string; number?: string };

/** Reads the server's reply to a request for a sign-in code. The reply is either JSON text or an object. */
@Service()
export class ClientSmsUtilsService {
  /** Whether this app can send the text message with the code itself. */
  clientShouldSMS = true;

  /** Whether the server asks this app to send the text message with the code itself. */
  getClientSend(reply: string | CodeReply): boolean {
    if (typeof reply === 'string') return reply.includes('clientShouldSMS');
    return !!reply?.clientShouldSMS;
  }

  getCodeLength(reply: string | CodeReply): number | undefined {
    return parseReply(reply)?.aLen;
  }

  /** Whether the person has got the code by email, now or shortly before. */
  getEmailSent(reply: string | CodeReply): boolean {
    const { sentEmail, previousCodeRequest, emailOnly } = parseReply(reply) ?? {};
    return !!(sentEmail || previousCodeRequest || emailOnly);
  }

  /** The text of a phone number. The field for phone numbers returns an object with several notations. */
  numberFix(phoneNumber: string | PhoneNumber | undefined): string | undefined {
    if (typeof phoneNumber === 'string') return phoneNumber;
    return phoneNumber?.internationalNumber || phoneNumber?.e164Number || phoneNumber?.number;
  }
}

function parseReply(reply: string | CodeReply): CodeReply | undefined {
  if (typeof reply !== 'string') return reply;
  try {
    return JSON.parse(reply);
  } catch {
    return undefined;
  }
}
