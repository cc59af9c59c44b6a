import type { ClubRecord } from '@common/wire/session';

/** An email or text message. The real server would send it. */
export interface Letter {
  id: number;
  sent: number;
  by: 'mail' | 'text';
  /** An email address or a phone number. */
  to: string;
  subject: string;
  text: string;
  /** The picture at the end of a club’s email, which invites people to its lottery. */
  banner?: string;
  /** The address to which the picture leads. */
  tickets?: string;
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
  private readonly readers = new Set<(letter: Letter) => void>();

  /** Adds an email. If it comes from a club, it ends with the club’s invitation to the lottery and its sponsors. */
  mail(
    to: string,
    subject: string,
    text: string,
    club?: Pick<ClubRecord, 'partnerData'>,
    sponsors: MailSponsor[] = [],
  ): void {
    const { emailFooterLive, footerImageUrl, microSiteUrl } = club?.partnerData?.brivelLottery ?? {};
    const invitation = emailFooterLive && { banner: footerImageUrl, tickets: microSiteUrl };
    this.add({ by: 'mail', to, subject, text, ...invitation, ...(sponsors.length && { sponsors }) });
  }

  text(to: string, text: string): void {
    this.add({ by: 'text', to, subject: '', text });
  }

  /**
   * Sends an email or a text message, depending on the address. A text message has no subject, and can have a shorter
   * text.
   */
  send(
    to: string,
    { subject, text, short = `${subject}. ${text}` }: { subject: string; text: string; short?: string },
  ): void {
    if (to.includes('@')) {
      this.mail(to, subject, text);
    } else {
      this.text(to, short);
    }
  }

  /** Calls the reader with every new letter. Call the returned function to stop this. */
  read(reader: (letter: Letter) => void): () => void {
    this.readers.add(reader);
    return () => this.readers.delete(reader);
  }

  private add(fields: Omit<Letter, 'id' | 'sent'>): void {
    const letter = { id: this.letters.length + 1, sent: Date.now(), ...fields };
    this.letters.push(letter);
    for (const reader of this.readers) {
      reader(letter);
    }
  }
}
