/*
 * Turns a tag into a chip with an icon and a name. `tagTargetOf` splits the tag into a target type
 * and id, and the type decides where the name comes from: the address book, the contact labels, an
 * event or a translation. Details stored in the tag itself fill in where the lookup has no result.
 * While no name can be found, `tagLabel` is undefined and nothing is rendered.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { LanguageService } from '@app/platform/data/language.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { fullName } from '@common/members';
import { TranslatePipe } from '@ngx-translate/core';
import { map, of, switchMap } from 'rxjs';
import { type PickedTag, tagTargetOf } from '../data/resource-tags';
import { UnpublishedComponent } from './unpublished.component';

/** A tag that says who or what a photo shows. Its button only emits `remove`: the parent component removes the tag. */
@Component({
  selector: 'app-resource-tag',
  imports: [ionic, TranslatePipe, UnpublishedComponent],
  template: `
    @if (tagLabel(); as shown) {
      <span class="chip">
        @if (shown.icon) {
          <ion-icon [name]="shown.icon" aria-hidden="true" />
        }
        <span class="clip">{{ shown.name }}</span>
        <app-unpublished photo [contact]="member()" />
        @if (!fixed()) {
          <button
            type="button"
            [attr.aria-label]="'mediaTags.remove' | translate: { name: shown.name }"
            (click)="remove.emit()"
          >
            <ion-icon name="close" />
          </button>
        }
      </span>
    }
  `,
  styles: `
    :host {
      display: contents;
    }
    .chip {
      min-block-size: 32px;
      max-inline-size: 100%;
    }
    button {
      display: grid;
      place-items: center;
      inline-size: 44px;
      block-size: 44px;
      margin: -6px -12px -6px -10px;
    }
  `,
})
export class ResourceTagComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly events = inject(EventFixtureService);
  private readonly language = inject(LanguageService);
  /**
   * Undefined until the address book first emits. `member` uses it as a signal that contacts can
   * be looked up.
   */
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  private readonly labels = toSignal(inject(ContactLabelService).allContactLabels);

  readonly tag = input.required<PickedTag>();
  /** Hides the button that removes the tag. */
  readonly fixed = input(false);
  readonly remove = output<void>();

  private readonly target = computed(() => tagTargetOf(this.tag()));
  /**
   * Requests an event only if the tag has no title of its own; other tags yield an empty text
   * without a request. `switchMap` drops the pending result of an earlier target, so a late answer
   * can't name the wrong tag.
   */
  private readonly eventTitle = toSignal(
    toObservable(this.target).pipe(
      switchMap(({ targetId, targetType }) =>
        targetType === 'EVENT_FIXTURE' && !this.tag().title ? this.events.getEvent(targetId) : of(undefined),
      ),
      map((event) => (event && event.title) || ''),
    ),
    { initialValue: '' },
  );
  protected readonly member = computed(() => {
    const { targetId, targetType } = this.target();
    // Reading `members()` does two jobs: it holds back the lookup until the address book has
    // emitted, and it makes this signal recompute when a new value arrives.
    return targetType === 'USER_ACCOUNT' && this.members()
      ? this.addressBook.getContactSync(targetId)
      : undefined;
  });

  /** The icon and the name of the tag. Undefined if its member, team or event isn't known. */
  protected readonly tagLabel = computed(() => {
    const { targetId, targetType } = this.target();
    const tag = this.tag();
    if (targetType === 'USER_ACCOUNT') {
      // The contact replaces the tag's details as a whole, not field by field. The tag's names are
      // used only while no contact is found.
      const { firstName, lastName } = this.member() ?? tag;
      const name = fullName({ firstName, lastName });
      // One of the two names is enough: a person with only a first name still gets a chip.
      return firstName || lastName ? { icon: 'person-outline', name } : undefined;
    }
    if (targetType === 'CONTACT_LABEL') {
      const team = this.labels()?.find(({ contactLabelId }) => contactLabelId === targetId);
      // A known label takes precedence over the name stored in the tag, so a renamed label shows
      // its present name.
      const { name, displayTeam } = team ?? tag;
      return name ? { icon: displayTeam ? 'shirt-outline' : 'people-outline', name } : undefined;
    }
    if (targetType === 'EVENT_FIXTURE') {
      // Here the tag's own title comes first, in line with `eventTitle`, which stays empty when
      // the tag has one.
      const name = tag.title || this.eventTitle();
      return name ? { icon: 'calendar-outline', name } : undefined;
    }
    // For the other target types, `label` only decides whether there is a chip; the text is
    // translated by the target's id. The empty icon makes the template leave out the icon element.
    return tag.label ? { icon: '', name: this.language.text(`mediaTags.kinds.${tag.targetId}`) } : undefined;
  });
}
