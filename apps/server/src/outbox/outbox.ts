import type { ClubRecord } from '@common/wire/session';

/** An email or text message. The real server would send it. */
export interface Letter {
  id: number;
  sentAt: number;
  by: 'mail' | 'text';
  /** An email address or a phone number. */
  to: string;
  subject: string;
  text: string;
  /** The picture at the end of a club’s email, which invites people to its lottery. */
  lotteryPicture?: string;
  /** The address to which the picture leads. */
  lotteryUrl?: string;
  /** The sponsors below the picture. */
  sponsors?: MailSponsor[];
}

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
    const { emailFooterLive, footerImageUrl, microSiteUrl } = club?.partnerData?.brivelLottery ?? {};
    const invitation = emailFooterLive && { lotteryPicture: footerImageUrl, lotteryUrl: microSiteUrl };
    this.add({ by: 'mail', to, subject, text, ...invitation, ...(sponsors.length && { sponsors }) });
  }

  sendTextMessage(to: string, text: string): void {
    this.add({ by: 'text', to, subject: '', text });
  }

  /**
   * Sends an email or a text message, depending on the address. A text message has no subject, and can have a shorter
   * text.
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

  /** Calls the reader with every new letter. Call the returned function to stop this. */
  onNewLetter(reader: (letter: Letter) => void): () => void {
    this.listeners.add(reader);
    return () => this.listeners.delete(reader);
  }

  private add(fields: Omit<Letter, 'id' | 'sentAt'>): void {
    const letter = { id: this.letters.length + 1, sentAt: Date.now(), ...fields };
    this.letters.push(letter);
    for (const reader of this.listeners) {
      reader(letter);
    }
  }
}
