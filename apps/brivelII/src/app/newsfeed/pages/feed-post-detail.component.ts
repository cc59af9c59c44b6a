import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ModalScreen } from '@app/shared/modal.service';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { close } from 'ionicons/icons';
import { NewsfeedPostItemComponent } from '../components/newsfeed-post-item.component';
import { PostCaptionComponent } from '../components/post-caption.component';
import { PostHeadComponent } from '../components/post-head.component';
import type { Author } from '../data/newsfeed.service';
import { reactionOf } from '../data/reactions';

/** One post from close by: all of its text and pictures, and who reacted to it. */
@Component({
  selector: 'app-feed-post-detail',
  imports: [
    IonButton,
    IonButtons,
    IonContent,
    IonHeader,
    IonIcon,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
    NewsfeedPostItemComponent,
    PostCaptionComponent,
    PostHeadComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ 'home.newsfeed.post' | translate }}</h1>
        </ion-title>
        <ion-buttons slot="end">
          <ion-button [attr.aria-label]="'Close' | translate" (click)="close()">
            <ion-icon slot="icon-only" name="close" />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <article class="card">
        <app-post-head [cardData]="cardData()" [userFromMap]="userFromMap()" />
        @if (cardData().mainMessage || cardData().postItems[0]?.caption; as text) {
          <app-post-caption [text]="text" [showFull]="true" />
        }
        @for (item of cardData().postItems; track $index) {
          <app-newsfeed-post-item [postItem]="item" [cardData]="cardData()" />
        }
      </article>
      @if (reactions().length) {
        <ion-list>
          @for (reaction of reactions(); track $index) {
            <ion-item>
              @if (reaction.member; as member) {
                <app-user-image slot="start" [contact]="member" />
                <ion-label>{{ member.firstName }} {{ member.lastName }}</ion-label>
              }
              @if (reaction.type; as type) {
                <img
                  slot="end"
                  [src]="type.source"
                  [alt]="'home.newsfeed.reaction.' + type.name | translate"
                />
              }
            </ion-item>
          }
        </ion-list>
      }
    </ion-content>
  `,
  styles: `
    .card {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
    }
    ion-item img {
      inline-size: 28px;
    }
  `,
})
export class FeedPostDetailComponent extends ModalScreen<void> {
  readonly cardData = input.required<NewsfeedPost>();
  readonly userFromMap = input<Author>();
  readonly currentUserId = input.required<number>();
  readonly currentClub = input.required<ClubRecord>();

  private readonly book = inject(AddressBookService);
  private readonly members = toSignal(this.book.viewAddressBook);
  protected readonly reactions = computed(() => {
    this.members();
    return (this.cardData().userReactions ?? []).map((reaction) => ({
      type: reactionOf(reaction),
      member: this.book.getContactSync(reaction.userAccountId),
    }));
  });

  constructor() {
    super();
    addIcons({ close });
  }
}
