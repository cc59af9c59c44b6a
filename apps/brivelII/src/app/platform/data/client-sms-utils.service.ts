import { Injectable } from '@angular/core';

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
@Injectable({ providedIn: 'root' })
export class ClientSmsUtilsService {
  /** Whether this app can send the text message with the code itself. */
  clientShouldSMS = true;

  getClientSend(answer: string | CodeReply): boolean {
    return typeof answer === 'string' ? answer.includes('clientShouldSMS') : !!answer?.clientShouldSMS;
  }

  getCodeLength(answer: string | CodeReply): number | undefined {
    return parseReply(answer)?.aLen;
  }

  getEmailSent(answer: string | CodeReply): boolean {
    const { sentEmail, previousCodeRequest, emailOnly } = parseReply(answer) ?? {};
    return !!(sentEmail || previousCodeRequest || emailOnly);
  }

  numberFix(value: string | PhoneNumber | undefined): string | undefined {
    if (typeof value === 'string') return value;
    return value?.internationalNumber || value?.e164Number || value?.number;
  }
}

function parseReply(answer: string | CodeReply): CodeReply | undefined {
  try {
    return typeof answer === 'string' ? JSON.parse(answer) : answer;
  } catch {
    return undefined;
  }
}
