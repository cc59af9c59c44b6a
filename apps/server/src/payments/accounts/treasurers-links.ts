import { HOUR_MS } from '@common/time';
import { randomUUID } from 'node:crypto';
import { refuseUnless, type Session } from '../../handlers';

/**
 * Links to pages of others on which a club says where its money goes. They end with the right of who asked for them, and
 * after an hour.
 */
export class TreasurersLinks<About extends object> {
  private readonly links = new Map<string, About & { session: Session; until: number }>();

  /** The name in the link. */
  make(session: Session, about: About): string {
    const name = randomUUID();
    this.links.set(name, { ...about, session, until: Date.now() + HOUR_MS });
    return name;
  }

  find(name: string): About & { session: Session } {
    const link = this.links.get(name);
    refuseUnless(link, 'This link has already been used');
    refuseUnless(link.until > Date.now() && link.session.treasurer, 'This link is no longer valid');
    return link;
  }

  /** It can be used once. */
  take(name: string): About & { session: Session } {
    const link = this.find(name);
    this.links.delete(name);
    return link;
  }
}
