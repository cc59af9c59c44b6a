/*
 * Builds a sample mail from live data: the signed-in user as sender, a shortened club title in the
 * subject, and the pictures of sponsors marked for mails. Both sponsor groups are merged into one
 * filtered list, which the template draws as the footer. The modal only displays and closes
 * without a result.
 */
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { mediaAddress } from '@app/platform/data/addresses';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { fullName } from '@common/members';
import { TranslatePipe } from '@ngx-translate/core';
import { SponsorsService } from '../data/sponsors.service';

/** How a mail of the club looks with its sponsors below. */
@Component({
  selector: 'app-sponsors-in-mail',
  imports: [ionic, ModalHeadComponent, TranslatePipe, UserImageComponent],
  template: `
    <app-modal-head [title]="'website.sponsorPage.preview' | translate" />
    <ion-content>
      <p class="subject">{{ 'website.sponsorPage.subject' | translate: names() }}</p>
      <article class="card">
        <p class="from">
          <app-user-image [contact]="user" />
          <strong>{{ user.firstName }} {{ user.lastName }}</strong>
        </p>
        <p>{{ 'website.sponsorPage.sample' | translate }}</p>
        <footer>
          @for (sponsor of sponsors(); track sponsor.uuid) {
            <img [src]="picture(sponsor.sponsorImage)" [alt]="sponsor.sponsorName" />
          } @empty {
            <p class="soft">{{ 'website.sponsorPage.noneInMails' | translate }}</p>
          }
        </footer>
      </article>
    </ion-content>
  `,
  styles: `
    .subject {
      font: var(--kit-title);
    }
    article {
      display: grid;
      gap: var(--space-4);
    }
    .from {
      display: flex;
      align-items: center;
      gap: var(--space-3);
    }
    footer {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--space-4);
      padding-block-start: var(--space-4);
      border-block-start: 1px solid var(--line);
    }
    img {
      max-inline-size: 120px;
      max-block-size: 72px;
    }
  `,
})
export class SponsorsInMailComponent extends ModalScreen<void> {
  private readonly account = inject(UserAccountService);

  private readonly list = toSignal(inject(SponsorsService).getViewAllSponsors());
  /**
   * Read once when the modal opens. The template uses the names without a check, so a user has to
   * be signed in by then.
   */
  protected readonly user = this.account.getCurrentUser();
  protected readonly picture = mediaAddress;
  /**
   * Headline sponsors come before secondary ones, and the filter keeps that order. With A
   * (included) and B (not included) as headline and C (included) as secondary, the footer shows A,
   * then C. Until the lists arrive, both parts fall back to empty arrays.
   */
  protected readonly sponsors = computed(() =>
    [...(this.list()?.headline ?? []), ...(this.list()?.secondary ?? [])].filter(
      ({ includeInEmail }) => includeInEmail,
    ),
  );
  /**
   * Supplies the parameters of the translated subject, so the keys club and name must match the
   * placeholders there. Titles of up to 10 characters stay whole; "Rowing Club" has 11 and becomes
   * "Rowing Clu...".
   */
  protected readonly names = computed(() => {
    const { title } = this.account.clubService.getCurrentClub();
    const club = title.length > 10 ? `${title.slice(0, 10)}...` : title;
    return { club, name: fullName(this.user) };
  });
}
