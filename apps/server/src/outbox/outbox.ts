import type { ClubRecord } from '@common/wire/session';

/** What the real server would send by mail or as a text message. */
export interface Letter {
  id: number;
  sent: number;
  by: 'mail' | 'text';
  /** An e-mail address or a phone number. */
  to: string;
  subject: string;
  text: string;
  /** The picture at the foot of a club's mail, which invites to its lottery. */
  banner?: string;
  /** Where it leads. */
  tickets?: string;
  /** Below that. */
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

  /** With a club it comes from there, and carries what the club puts at the foot of its mails. */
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

  /** To an address or a number, whichever it is. A text message has no subject, and may have words of its own. */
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

  /** Calls with every new letter until the returned function is called. */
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
