import type { ClubRecord } from '@common/wire/session';

/** An email or text message. The local server doesn’t really send it, but shows it on the page “Outbox”. */
export interface Letter {
  id: number;
  sentAt: number;
  by: 'mail' | 'text';
  /** An email address or a phone number. */
  to: string;
  subject: string;
  text: string;
  /** The picture at the end of a club’s email, with which the club invites people to its lottery. */
  lotteryPicture?: string;
  /** The address of the lottery’s website. The picture is a link to it. */
  lotteryUrl?: string;
  /** The club’s sponsors, which the email names at its end. */
  sponsors?: MailSponsor[];
}

type NewLetter = Omit<Letter, 'id' | 'sentAt'>;

export interface MailSponsor {
  name: string;
  picture: string;
  link?: string;
}

export class Outbox {
  readonly letters: Letter[] = [];
  private readonly listeners = new Set<(letter: Letter) => void>();

  /** Adds an email. If it comes from a club, it ends with the club’s invitation to the lottery and its sponsors. */
  sendEmail(
    to: string,
    subject: string,
    text: string,
    club?: Pick<ClubRecord, 'partnerData'>,
    sponsors: MailSponsor[] = [],
  ): void {
    const email: NewLetter = { by: 'mail', to, subject, text };
    const lottery = club?.partnerData?.brivelLottery;
    if (lottery?.emailFooterLive) {
      email.lotteryPicture = lottery.footerImageUrl;
      email.lotteryUrl = lottery.microSiteUrl;
    }
    if (sponsors.length) {
      email.sponsors = sponsors;
    }
    this.add(email);
  }

  sendTextMessage(to: string, text: string): void {
    this.add({ by: 'text', to, subject: '', text });
  }

  /**
   * Sends an email or a text message. This depends on whether the address is an email address or a phone number. A text
   * message has no subject, and can have a shorter text.
   */
  sendMessage(
    to: string,
    { subject, text, short = `${subject}. ${text}` }: { subject: string; text: string; short?: string },
  ): void {
    if (to.includes('@')) {
      this.sendEmail(to, subject, text);
    } else {
      this.sendTextMessage(to, short);
    }
  }

  /** Calls the listener with every new letter. To stop this, call the returned function. */
  onNewLetter(listener: (letter: Letter) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private add(newLetter: NewLetter): void {
    const letter = { id: this.letters.length + 1, sentAt: Date.now(), ...newLetter };
    this.letters.push(letter);
    for (const listener of this.listeners) {
      listener(letter);
    }
  }
}
