import { HOUR_MS } from '@common/time';
import { randomUUID } from 'node:crypto';
import { refuseUnless, type Session } from '../../handlers';

/**
 * Links to other providers’ pages, on which a treasurer says where the club’s money goes. They stop working after an
 * hour, or when the person is no longer a treasurer.
 */
export class TreasurersLinks<About extends object> {
  private readonly links = new Map<string, About & { session: Session; until: number }>();

  /** Creates a link, and returns the name in it. */
  createLink(session: Session, about: About): string {
    const name = randomUUID();
    this.links.set(name, { ...about, session, until: Date.now() + HOUR_MS });
    return name;
  }

  findLink(name: string): About & { session: Session } {
    const link = this.links.get(name);
    refuseUnless(link, 'This link has already been used');
    refuseUnless(link.until > Date.now() && link.session.canManagePayments, 'This link is no longer valid');
    return link;
  }

  /** Returns the data of a link, which can’t be used again. */
  useLink(name: string): About & { session: Session } {
    const link = this.findLink(name);
    this.links.delete(name);
    return link;
  }
}
