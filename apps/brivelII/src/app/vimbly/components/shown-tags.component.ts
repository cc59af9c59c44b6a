/*
 * Lists a photo's tags in a modal and offers removal for those that point to the current user or
 * their children. `canRemove` decides whether a tag shows its button, and that button runs
 * `removeTag`, which closes the modal afterwards.
 */
import { Component, inject, input } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { dependantIdsOf } from '@common/members';
import type { ResourceTag } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { ResourceTagComponent } from './resource-tag.component';

/** Lists who and what a photo shows. People can take their own name off a post, and those of their children. */
@Component({
  selector: 'app-shown-tags',
  imports: [ResourceTagComponent, TranslatePipe],
  template: `
    <h1>{{ 'mediaTools.shows' | translate }}</h1>
    @for (tag of tags(); track tag) {
      <app-resource-tag [tag]="tag" [fixed]="!canRemove(tag)" (remove)="removeTag.run(tag)" />
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      align-content: start;
      gap: var(--space-2);
      max-block-size: 60vh;
      overflow-y: auto;
      padding: var(--space-4);
    }
    h1 {
      flex-basis: 100%;
      font: var(--kit-title);
    }
  `,
})
export class ShownTagsComponent extends ModalScreen<void> {
  private readonly clubMedia = inject(ClubMediaService);
  private readonly clubs = inject(ClubService);
  private readonly account = inject(UserAccountService);

  readonly tags = input.required<readonly ResourceTag[]>();

  /**
   * The default of 0 only satisfies the type, because `canRemove` hides the button of a tag
   * without an id. If the removal fails, `close` isn't reached.
   */
  protected readonly removeTag = new Task(async ({ resourceTagId = 0 }: ResourceTag) => {
    await this.clubMedia.removeResourceTags([resourceTagId]);
    await this.close();
  });

  protected canRemove({ targetId, targetType, resourceTagId }: ResourceTag): boolean {
    const { userAccountId, dependants } = this.account.getCurrentUser();
    const childIds = dependantIdsOf({ dependants }, this.clubs.getCurrentClub().addressBookId);
    // The type is checked along with the id, because a label or event could have the same number
    // as an account. For user 7 with child 12, account tags for 7 and 12 are removable, but one
    // for 30 isn't.
    return (
      !!resourceTagId && targetType === 'USER_ACCOUNT' && [userAccountId, ...childIds].includes(targetId)
    );
  }
}
