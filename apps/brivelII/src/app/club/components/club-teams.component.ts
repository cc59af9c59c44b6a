import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubTeamsService } from '../data/club-teams.service';
import { limitTeamList } from '../data/team-list';
import { TeamPagesService } from '../data/team-pages.service';

/**
 * The person's teams and a link to all other teams, at the bottom of the club's page. A tap on the heading hides or
 * shows the list.
 */
@Component({
  selector: 'app-club-teams',
  imports: [ionic, ContactLabelIconComponent, DependantInEventComponent, TranslatePipe],
  templateUrl: './club-teams.component.html',
  styleUrl: './club-teams.component.css',
  host: { '[class]': 'footerHeight()' },
})
export class ClubTeamsComponent {
  protected readonly teamPages = inject(TeamPagesService);

  readonly isMobile = input(true);
  readonly isAdmin = input(false);
  /** Whether the page has no news or matches. The list of teams is then open from the start. */
  readonly isOnlyContent = input(false);

  private readonly teamEntries = toSignal(inject(ClubTeamsService).teams, { initialValue: [] });
  protected readonly footerHeight = linkedSignal<'full' | 'bar'>(() =>
    this.isMobile() || this.isOnlyContent() ? 'full' : 'bar',
  );
  private readonly maxEntries = computed(() => {
    if (this.isMobile()) return 8;
    return this.isAdmin() ? 4 : 5;
  });
  protected readonly visibleTeams = computed(() => limitTeamList(this.teamEntries(), this.maxEntries()));

  protected toggleFooter(): void {
    this.footerHeight.update((height) => (height === 'full' ? 'bar' : 'full'));
  }
}
