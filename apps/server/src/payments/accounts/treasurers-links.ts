import { HOUR_MS } from '@common/time';
import { randomUUID } from 'node:crypto';
import { refuseUnless, type Session } from '../../handlers';

/**
 * Secret links with which a treasurer connects the club to a bank or another provider. The links stop working after an
 * hour, or when the treasurer loses this role.
 */
export class TreasurersLinks<LinkData extends object> {
  private readonly links = new Map<string, LinkData & { session: Session; expiresAt: number }>();

  /** Creates a link, and returns its id. */
  createLink(session: Session, data: LinkData): string {
    const linkId = randomUUID();
    this.links.set(linkId, { ...data, session, expiresAt: Date.now() + HOUR_MS });
    return linkId;
  }

  findLink(linkId: string): LinkData & { session: Session } {
    const link = this.links.get(linkId);
    refuseUnless(link, 'This link has already been used');
    const isValid = link.expiresAt > Date.now() && link.session.canManagePayments;
    refuseUnless(isValid, 'This link is no longer valid');
    return link;
  }

  /** Returns the data of a link and deletes it, so that nobody can use it again. */
  useLink(linkId: string): LinkData & { session: Session } {
    const link = this.findLink(linkId);
    this.links.delete(linkId);
    return link;
  }
}
