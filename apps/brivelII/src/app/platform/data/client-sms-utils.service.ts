import { Injectable } from '@angular/core';

interface CodeAnswer {
  clientShouldSMS?: boolean;
  /** The number of digits in the code. */
  aLen?: number;
  sentEmail?: boolean;
  previousCodeRequest?: number;
  emailOnly?: boolean;
}

type Numbered = { internationalNumber?: string; e164Number?: string; number?: string };

/** Reads the server's reply to a request for a sign-in code. The reply is either JSON text or an object. */
@Injectable({ providedIn: 'root' })
export class ClientSmsUtilsService {
  /** Whether this app can send the text message with the code itself. */
  clientShouldSMS = true;

  getClientSend(answer: string | CodeAnswer): boolean {
    return typeof answer === 'string' ? answer.includes('clientShouldSMS') : !!answer?.clientShouldSMS;
  }

  getCodeLength(answer: string | CodeAnswer): number | undefined {
    return read(answer)?.aLen;
  }

  getEmailSent(answer: string | CodeAnswer): boolean {
    const { sentEmail, previousCodeRequest, emailOnly } = read(answer) ?? {};
    return !!(sentEmail || previousCodeRequest || emailOnly);
  }

  numberFix(value: string | Numbered | undefined): string | undefined {
    if (typeof value === 'string') return value;
    return value?.internationalNumber || value?.e164Number || value?.number;
  }
}

function read(answer: string | CodeAnswer): CodeAnswer | undefined {
  try {
    return typeof answer === 'string' ? JSON.parse(answer) : answer;
  } catch {
    return undefined;
  }
}
