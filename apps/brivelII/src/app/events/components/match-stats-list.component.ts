/*
 * Turns the statistics of one match into rows and draws them as a list. A computed signal passes
 * each entry through `createRow`, which adds the contact, the name, the icon and the text key, so
 * the template only has to read finished rows. Entries of the opposing side are aligned to the
 * end. While editing is allowed, a tap emits the entry as it came in, not the row built from it.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { fullName } from '@common/members';
import type { MatchStatistic } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventRightsService } from '../data/event-rights.service';
import { statIcon, statTextKey } from '../data/match-statistics';

/** The list of what happened in a match, such as goals and cards. People who can edit the match can tap an entry. */
@Component({
  selector: 'app-stats-list',
  imports: [ionic, SafePipe, TranslatePipe, UserImageComponent],
  template: `
    <ion-list>
      @for (row of rows(); track $index) {
        <ion-item [button]="canEdit()" [detail]="false" (click)="canEdit() && edit.emit(row.stat)">
          @if (row.icon) {
            <ion-icon
              [slot]="row.stat.opposition ? 'end' : 'start'"
              [name]="row.icon"
              [class]="row.key"
              [attr.aria-label]="row.text | translate"
            />
          }
          @if (row.contact; as contact) {
            <app-user-image slot="start" size="small" [contact]="contact" />
          }
          <ion-label [class.opposition]="row.stat.opposition">
            @if (row.name) {
              <h3 class="clip">
                {{ row.name }}
                @if (row.stat.time !== '') {
                  {{ row.stat.time }}'
                }
              </h3>
            }
            @if (row.stat.description; as description) {
              <p [innerHTML]="description | safe: 'html'"></p>
            }
          </ion-label>
        </ion-item>
      }
    </ion-list>
  `,
  styles: `
    .opposition {
      text-align: end;
    }
    .greenCard {
      color: var(--yes);
    }
    .yellowCard {
      color: #e0b000;
    }
    .redCard {
      color: var(--no);
    }
  `,
})
export class MatchStatsListComponent {
  private readonly addressBook = inject(AddressBookService);
  /**
   * The value is never used here. The signal is kept so that `rows` can depend on it, because
   * contacts are looked up with a plain synchronous call.
   */
  private readonly members = inject(EventRightsService).members;

  readonly statistics = input.required<MatchStatistic[]>();
  readonly sportCodeId = input.required<number>();
  /**
   * Editing is on by default, so a parent that wants a plain list has to pass false. The flag
   * controls both the look of the button and whether a tap emits.
   */
  readonly canEdit = input(true);
  readonly edit = output<MatchStatistic>();

  protected readonly rows = computed(() => {
    // Reading this signal updates the rows when the club's members change.
    this.members();
    return this.statistics().map((stat) => this.createRow(stat));
  });

  private createRow(stat: MatchStatistic) {
    // An entry with a name for the opposition gets no contact and no photo, even if it also has a
    // `userAccountId`.
    const playerId = stat.opposition ? undefined : stat.userAccountId;
    const contact = playerId ? this.addressBook.getContactSync(playerId) : undefined;
    // An entry without a known contact gets an empty name. Unless the opposition supplies one, the
    // template then leaves out the heading, which also holds the minute.
    const playerName = contact ? fullName(contact) : '';
    // The key is also the CSS class of the icon: `yellowCard` gets its colour from the rule of
    // that name in the styles above. A renamed key needs a renamed rule.
    const key = stat.event?.keyName ?? '';
    const sportCodeId = this.sportCodeId();
    return {
      stat,
      contact,
      name: stat.opposition ?? playerName,
      key,
      icon: statIcon(key, sportCodeId),
      text: statTextKey(key, sportCodeId),
    };
  }
}
