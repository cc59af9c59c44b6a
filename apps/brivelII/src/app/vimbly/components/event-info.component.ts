import { Component, computed, effect, inject, signal } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, tallSheet } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isChangeVisible, usesSetting } from '@common/posts/templates';
import { hasScore, isGoal, parseCricketScore } from '@common/scores';
import { CRICKET } from '@common/sports';
import type { EventFixture, MatchStatistic } from '@common/wire/events';
import type { NameFormat, VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { EventModificationsService } from '../data/event-modifications.service';
import type { EditableFixture } from '../data/fixture-form';
import { GraphicFixturesService } from '../data/graphic-fixtures.service';
import { NewPostService } from '../data/new-post.service';
import { RenderModificationsService } from '../data/render-modifications.service';
import { templateIdOf } from '../data/rendering.service';
import { sectionOf, VimblySectionScreen } from '../data/sections';
import { VimblyPlayerVisService } from '../data/vimbly-player-vis.service';
import { fixtureForm, selectEvent } from '../vimbly.screens';
import { FixtureLineComponent } from './fixture-line.component';
import { NameFormatComponent } from './name-format.component';
import { SectionFrameComponent } from './section-frame.component';

const mediaIdOn = (post: VimblyPost) => sectionOf(post, 'Media')?.data.clubMedia?.clubMediaId;
const playerIdsOn = (post: VimblyPost) =>
  sectionOf(post, 'Players')
    ?.data.teamsheet?.map(({ userAccountId }) => userAccountId)
    .join();

/** The data of the section if the post is about no match. */
const noMatch = {
  eventFixtureId: undefined,
  eventFixture: undefined,
  modifications: undefined,
  fromCalendar: undefined,
};

/** Drawing the post is slow, so wait this long after the last change. */
const RENDER_DELAY_MS = 300;

const isGoalOfMember = (incident: MatchStatistic) => isGoal(incident) && !!incident.userAccountId;

/** The section of the builder for the match that a post is about. */
@Component({
  selector: 'app-event-info',
  imports: [ionic, FixtureLineComponent, NameFormatComponent, SectionFrameComponent, TranslatePipe],
  template: `
    <app-section-frame [screen]="this" heading="event-info" [disabled]="!match()">
      @if (match(); as match) {
        <div class="card">
          <app-fixture-line [match]="match" [showScore]="showScore()" />
          @if (isUnscored()) {
            <p class="unscored">{{ 'Vimbly.builder.components.eventInfo.noScore' | translate }}</p>
          }
          <div class="own">
            <ion-button fill="outline" size="small" (click)="editMatch()">
              <ion-icon slot="start" name="create-outline" />
              {{ 'Vimbly.builder.components.media.edit' | translate }}
            </ion-button>
            <ion-button fill="outline" size="small" [disabled]="addEvent.running()" (click)="addEvent.run()">
              <ion-icon slot="start" name="swap-horizontal" />
              {{ 'Vimbly.builder.components.media.changeMedia' | translate }}
            </ion-button>
            <ion-button
              class="remove"
              fill="clear"
              color="danger"
              [attr.aria-label]="'Vimbly.builder.components.eventInfo.remove' | translate"
              (click)="removeMatch()"
            >
              <ion-icon slot="icon-only" name="trash-outline" />
            </ion-button>
          </div>
        </div>
        @if (hasScorers()) {
          <h3 class="head">{{ 'Vimbly.builder.components.eventInfo.scorers' | translate }}</h3>
          <app-name-format [settings]="data()" (changed)="update($event)" />
        }
        @if (canWrap()) {
          <ion-list>
            <ion-item>
              <ion-toggle
                [checked]="!!data().wrapTeamName"
                (ionChange)="setWrapTeamName($event.detail.checked)"
              >
                {{ 'Vimbly.builder.components.eventInfo.wrapTeamName' | translate }}
                <p class="soft">{{ 'Vimbly.builder.components.eventInfo.wrapExplained' | translate }}</p>
              </ion-toggle>
            </ion-item>
          </ion-list>
        }
      } @else {
        <div class="card none">
          <ion-icon name="shirt-outline" />
          <p>{{ 'Vimbly.builder.components.eventInfo.noEvent' | translate }}</p>
          <ion-button [disabled]="addEvent.running()" (click)="addEvent.run()">
            @if (addEvent.running()) {
              <ion-spinner slot="start" />
            } @else {
              <ion-icon slot="start" name="add-outline" />
            }
            {{ 'Vimbly.builder.components.eventInfo.addEvent' | translate }}
          </ion-button>
        </div>
      }
    </app-section-frame>
  `,
  styleUrl: './sections.css',
  styles: `
    .own {
      display: flex;
      gap: var(--space-2);
    }
    .own > * {
      flex: 1;
      margin: 0;
    }
    .unscored {
      padding-block-end: var(--space-3);
      color: var(--first-text);
    }
    .own > .remove {
      flex: none;
    }
  `,
})
export class EventInfoComponent extends VimblySectionScreen<'EventInfo'> {
  private readonly account = inject(UserAccountService);
  private readonly fixtures = inject(GraphicFixturesService);
  private readonly matchTexts = inject(EventModificationsService);
  private readonly modals = inject(ModalService);
  private readonly newPosts = inject(NewPostService);
  private readonly previewVisibility = inject(VimblyPlayerVisService);
  private readonly renderer = inject(RenderModificationsService);

  protected readonly match = computed(() => this.data().modifications);
  /**
   * True for a cricket match. A club with several sports may not be a cricket club, so the format of the score counts,
   * too.
   */
  private readonly isCricket = computed(
    () => this.currentClub().sportCodeId === CRICKET || !!parseCricketScore(this.match()?.homeScore),
  );
  protected readonly showScore = computed(() => {
    const match = this.match();
    return !!match && hasScore(match) && !this.isCricket();
  });
  /** True if the post is about a result, but the match has no score yet. */
  protected readonly isUnscored = computed(() => {
    const match = this.match();
    return this.post().type === 'result' && !!match && !hasScore(match);
  });
  protected readonly hasScorers = computed(() => {
    const isResult = this.post().type === 'result';
    return isResult && !this.isCricket() && !!this.match()?.statistics?.some(isGoalOfMember);
  });

  /** True if the team's name is so long that the option to keep it on one line changes the graphic. */
  protected readonly canWrap = signal(false);

  /** Offers past matches for a post about a result, and future matches for other types of posts. */
  protected readonly addEvent = new Task(async () => {
    const pastEvents = this.post().type === 'result';
    const found = await this.fixtures.getNearbyMatches(pastEvents);
    if (!found) return;

    const clubEvents = pastEvents ? [...found.fixtures].reverse() : found.fixtures;
    const answer = await this.previewVisibility.whileHidden(() =>
      this.modals.open(selectEvent, { clubEvents, pastEvents }, tallSheet),
    );
    if (answer && 'create' in answer) {
      await this.createMatch();
    } else if (answer) {
      await this.changeMatch(answer.eventFixture);
    }
  });

  /**
   * The post before the user chose another match. It is kept until the players and the photo of the new match are
   * loaded.
   */
  private postBeforeChange?: VimblyPost;

  constructor() {
    super();
    // Only a drawing of the post shows whether the option for long names has an effect. Drawing is slow, so wait until
    // the user pauses.
    effect((onCleanup) => {
      const post = this.post();
      const club = this.currentClub();
      const isWrapped = !!this.data().wrapTeamName;
      const template = templateIdOf(post);
      if (!usesSetting(template, 'teamName.wrap')) {
        this.canWrap.set(false);
        return;
      }
      const timer = setTimeout(() => {
        const modifications = this.renderer.buildModifications(post, club, { forPreview: true });
        this.canWrap.set(isChangeVisible(template, modifications, { 'teamName.wrap': String(isWrapped) }));
      }, RENDER_DELAY_MS);
      onCleanup(() => clearTimeout(timer));
    });
  }

  protected setWrapTeamName(wrapTeamName: boolean): void {
    if (wrapTeamName !== !!this.data().wrapTeamName) {
      this.update({ wrapTeamName });
    }
  }

  protected setNameFormat(nameFormat: NameFormat): void {
    this.update({ nameFormat });
  }

  protected async removeMatch(): Promise<void> {
    await this.changeMatch();
  }

  /** Changes what the graphic says about the match. The match in the calendar stays the same. */
  protected async editMatch(): Promise<void> {
    const { eventFixture, modifications } = this.data();
    if (!modifications) return;

    const matchOnPost: EditableFixture = {
      ...eventFixture,
      ...modifications,
      eventType: 'Fixture',
      // Leave out these values of the calendar. The form would use them for texts that the user has left empty.
      competitionId: -1,
      locationAddress: null,
      matchLocation: '',
    };
    const result = await this.openMatchForm(matchOnPost, { changesOnlyPost: true });
    if (!result?.modifications) return;

    // The match may have changed in the calendar while the form was open.
    const currentTexts = this.data().modifications ?? modifications;
    const newTexts = this.matchTexts.mergeOwnChanges(modifications, result.modifications, currentTexts);
    this.update({ modifications: newTexts });
  }

  /** Creates a match in the calendar, and uses it for the post. */
  private async createMatch(): Promise<void> {
    const newMatch = { eventFixtureId: -1, eventType: 'Fixture' } as const;
    const result = await this.openMatchForm(newMatch);
    if (result?.eventFixture) {
      await this.changeMatch(result.eventFixture);
    }
  }

  /** Uses another match for the post, with its players and photo. Without `newMatch`, the post is about no match. */
  private async changeMatch(newMatch?: EventFixture): Promise<void> {
    // If the user chooses several matches in a row, remember the post as it was before the first choice.
    this.postBeforeChange ??= this.post();
    const previousPost = this.postBeforeChange;
    const previousMatchId = sectionOf(previousPost, 'EventInfo')?.data.eventFixtureId;
    const matchData = newMatch ? await this.matchTexts.createMatchData(newMatch) : noMatch;
    this.update(matchData, { updateThumb: true });
    const isSameMatch = newMatch?.eventFixtureId === previousMatchId;
    const newData = isSameMatch ? {} : await this.newPosts.getDataForMatch(newMatch, previousPost);
    const hasChosenOtherMatch = this.data().eventFixtureId !== newMatch?.eventFixtureId;
    if (hasChosenOtherMatch) return;

    this.postBeforeChange = undefined;
    const isPhotoUnchanged = mediaIdOn(this.post()) === mediaIdOn(previousPost);
    if (newData.Media && isPhotoUnchanged) {
      this.postUpdater().changeSection('Media', newData.Media);
    }
    if (!newData.Players) return;
    const arePlayersUnchanged = playerIdsOn(this.post()) === playerIdsOn(previousPost);
    if (arePlayersUnchanged) {
      this.postUpdater().changeSection('Players', newData.Players);
    } else {
      await this.updateEditedPlayers(newMatch, previousMatchId);
    }
  }

  /**
   * Exchanges only the players who were picked for the previous match, because the user has changed the list in the
   * meantime.
   */
  private async updateEditedPlayers(newMatch?: EventFixture, previousMatchId = -1): Promise<void> {
    const players = sectionOf(this.post(), 'Players')?.data;
    if (players) {
      const newPlayers = await this.newPosts.getPlayersForMatch(newMatch, players, previousMatchId);
      this.postUpdater().changeSection('Players', newPlayers);
    }
  }

  private openMatchForm(eventFixture: EditableFixture, { changesOnlyPost = false } = {}) {
    const inputs = {
      eventFixture,
      modify: changesOnlyPost,
      currentClub: this.currentClub(),
      currentUser: this.account.getCurrentUser(),
    };
    return this.previewVisibility.whileHidden(() => this.modals.open(fixtureForm, inputs, tallSheet));
  }
}
