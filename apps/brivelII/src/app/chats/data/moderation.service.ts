import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventRightsService } from '@app/events/data/event-rights.service';
import { StoredEventsService } from '@app/events/data/stored-events.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import type { Conversation } from '@common/wire/chats';

/** Knows where the signed-in person may delete other people's messages. */
@Service()
export class ModerationService {
  private readonly clubs = inject(ClubService);
  private readonly events = inject(StoredEventsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly labels = inject(ContactLabelService);
  private readonly rights = inject(RightsService).rights;

  /**
   * Administrators may do it in all of their chats in the club, but not in those with Brivel's support. Managers may do it
   * in the chats of their teams and matches.
   */
  canModerate({ addressBookId, labels, eventFixtureId = 0 }: Conversation): boolean {
    const isWithSupport = addressBookId === this.clubs.SUPPORT_USER.addressBookId;
    if (isWithSupport) return false;
    if (this.rights().clubAdmin) return true;

    const match = this.events.findById(eventFixtureId);
    const teamIds = labels?.map(({ contactLabelId }) => contactLabelId) ?? [];
    const user = this.eventRights.currentUser();
    const managesTeam = this.labels.isContactLabelManager(user.addressLabels, teamIds, undefined);
    return managesTeam || (!!match && this.eventRights.canManage(match));
  }
}
