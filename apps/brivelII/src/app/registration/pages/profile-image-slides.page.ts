/*
 * Walks through a list of people in a horizontally scrolling row and lets a picture be set for
 * each. The active index follows the scroll position after a swipe, or is set directly when the
 * code moves to a slide. New pictures go into a working copy of the list, and from there to the
 * signed-in user and the address book where these hold the same person. Both ways of closing hand
 * that working copy back.
 */
import {
  Component,
  computed,
  DestroyRef,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  viewChild,
} from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { CropperService, ROUND_PICTURE } from '@app/shared/data/images/cropper.service';
import type { Person } from '@app/shared/data/person';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

const SWIPE_END_DELAY_MS = 120;

/** Adds pictures for the members of a family, one after another. Each is saved immediately. */
@Component({
  selector: 'app-profile-image-slides',
  imports: [ionic, ModalHeadComponent, TranslatePipe, UserImageComponent],
  templateUrl: './profile-image-slides.page.html',
  styleUrl: './profile-image-slides.page.css',
})
export class ProfileImageSlidesComponent extends ModalScreen<Person[]> {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cropper = inject(CropperService);
  private readonly language = inject(LanguageService);

  readonly contactArray = input.required<Person[]>();
  /** Offers to continue without a picture. */
  readonly showSkip = input(false);

  /**
   * A writable copy of the input: new pictures are added here and leave `contactArray` unchanged.
   * If the input receives another array, the copy starts again from it and loses those additions.
   */
  protected readonly people = linkedSignal(() => this.contactArray());
  protected readonly activeIndex = signal(0);
  protected readonly isEnd = computed(() => this.activeIndex() === this.people().length - 1);

  private readonly slides = viewChild.required<ElementRef<HTMLElement>>('slides');
  private swipeEndTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    super();
    // Without this, a swipe just before closing would still set the index after the component is
    // gone.
    inject(DestroyRef).onDestroy(() => clearTimeout(this.swipeEndTimer));
  }

  /** Called while the slides are being swiped. The index changes only when they have stopped. */
  protected slideChanged(): void {
    clearTimeout(this.swipeEndTimer);
    const { scrollLeft, clientWidth } = this.slides().nativeElement;
    // Rounds to the slide that fills most of the view: at a width of 400, a `scrollLeft` of 610
    // gives 1.525, so index 2.
    const visibleIndex = Math.round(scrollLeft / clientWidth);
    this.swipeEndTimer = setTimeout(() => this.activeIndex.set(visibleIndex), SWIPE_END_DELAY_MS);
  }

  protected slideTo(index: number): void {
    // Set before scrolling, so that `isEnd` is already right while the animation runs.
    this.activeIndex.set(index);
    const slides = this.slides().nativeElement;
    slides.scrollTo({ left: index * slides.clientWidth, behavior: 'smooth' });
  }

  protected async slideNext(): Promise<void> {
    if (this.isEnd()) {
      await this.done();
    } else {
      this.slideTo(this.activeIndex() + 1);
    }
  }

  protected async done(): Promise<void> {
    await this.close(this.people());
  }

  /**
   * Pictures take effect before the modal closes, so dismissing it has to return them just as
   * `done` does.
   */
  protected override resultOnDismiss(): Person[] {
    return this.people();
  }

  /** Lets the person choose and crop a picture, and saves it. */
  protected async getImage(fileInput: HTMLInputElement, person: Person): Promise<void> {
    const { userAccountId } = person;
    const title = this.language.text('completeProfile.newPhoto');
    const image = await this.cropper.chooseAndCropPicture(fileInput, {
      id: userAccountId,
      title,
      whose: 'profile',
      ...ROUND_PICTURE,
    });
    if (!image || image === 'removeImage' || !image.data) return;

    // The explicit `undefined` overwrites an earlier local picture when this object is spread over
    // a person below.
    const portrait = { portraitSource: image.data, hasProfileImage: true, localPortraitSource: undefined };
    const user = this.account.getCurrentUser();
    if (userAccountId === user.userAccountId) {
      this.account.updateWithNewPortrait({ ...user, ...portrait });
    }
    // Builds a new array, because the signal wouldn't notice a change inside the old one.
    this.people.update((people) =>
      people.map((other) => (other.userAccountId === userAccountId ? { ...other, ...portrait } : other)),
    );
    const contact = this.addressBook.getContactSync(userAccountId);
    if (contact) {
      await this.addressBook.profilePictureUpdate({ ...contact, ...portrait });
    }
  }
}
