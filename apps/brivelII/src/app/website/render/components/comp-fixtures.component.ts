/*
 * Shows the fixtures and the results of one competition in two separate lists. The path of the
 * part says which competition it is: `compId` decodes it, and `loadData` uses it to fetch both
 * lists together.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { SiteCompMatchComponent } from '../site-comp-match.component';
import { type CompMatch, decodePartName, SiteCompetitionsService } from '../site-competitions.service';
import { SitePartComponent } from '../site-component';
import { SiteHeadingComponent } from '../site-heading.component';

/** The matches of a competition between several clubs. */
@Component({
  selector: 'app-comp-fixtures',
  imports: [SiteCompMatchComponent, SiteHeadingComponent],
  template: `
    <div class="result-card bg-white comp-fixtures">
      <div class="caption">
        <app-site-heading text="*FIXTURES *& results" />
      </div>
      <ul class="list">
        @for (match of matches().fixtures; track match.event.eventFixtureId) {
          <app-site-comp-match [match]="match" [competition]="compId()" />
        }
      </ul>
      <ul class="list scores">
        @for (match of matches().results; track match.event.eventFixtureId) {
          <app-site-comp-match [match]="match" [competition]="compId()" />
        }
      </ul>
    </div>
  `,
})
export class CompFixturesComponent extends SitePartComponent {
  private readonly competitions = inject(SiteCompetitionsService);

  /**
   * Starts with two empty lists, so the template can loop over both before anything is loaded.
   */
  protected readonly matches = signal<{ fixtures: CompMatch[]; results: CompMatch[] }>({
    fixtures: [],
    results: [],
  });
  /** The identifier of the competition, which is encoded in the path as in "partials/comp/fixtures/T20.ejs". */
  protected readonly compId = computed(() => {
    // Takes the last section of the path without the extension, which is "T20" in the example
    // above. If nothing matches, the name is an empty string. `CompetitionPageComponent` encodes
    // the name when it includes this part.
    const [, partName = ''] = /([\w-]+)(\.ejs)?$/.exec(this.path()) ?? [];
    return decodePartName(partName);
  });

  override async loadData(): Promise<void> {
    this.matches.set(await this.competitions.loadMatches(this.compId()));
  }
}
