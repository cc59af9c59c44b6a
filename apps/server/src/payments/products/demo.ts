/*
 * Builds the sample shop of a demo club: the product types, the products with their concessions
 * and pictures, and a group for the passes. createDemoProducts fills one DemoProducts collector in
 * a fixed order, and a product's position in that collector decides its id. Code that refers to
 * another product's id therefore depends on the order of the add calls. The finished list can then
 * go to createDemoGroups, which picks out the passes by type and links them by id.
 */
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { ClubMedia } from '@common/wire/media';
import type {
  ClubSeason,
  Concession,
  Product,
  ProductGroup,
  ProductTypeRecord,
} from '@common/wire/payments/products';
import { drawScene, type SceneKind } from '../../demo/scenes';
import { FileResponse } from '../../handlers';
import { createMedia } from '../../shared/media';
import { storageOf } from '../../shared/storage';
import type { World } from '../../world';

/**
 * This array is filled while the module loads, before the lines below it run. That works because
 * createProductType is a function declaration and so is hoisted; as a const arrow function it
 * would throw here.
 */
export const productTypes: ProductTypeRecord[] = [
  createProductType(ProductType.Membership, 'membership', 'Membership', 'What members pay for a season'),
  createProductType(ProductType.MatchFee, 'matchfee', 'Match Fee', 'What players pay for a match'),
  createProductType(ProductType.Ticket, 'ticket', 'Ticket', 'For trainings and socials'),
  createProductType(ProductType.Fine, 'fine', 'Fine', 'For a red card, or boots in the clubhouse'),
  createProductType(ProductType.Merchandise, 'fixed', 'Fixed', 'Shirts, balls and bottles'),
  createProductType(ProductType.Donation, 'donation', 'Donation', 'Money that people give to the club'),
  createProductType(ProductType.Pass, 'pass', 'Pass', 'For several events'),
];

function createProductType(
  stripeProductTypeId: number,
  key: ProductTypeRecord['key'],
  title: string,
  description: string,
): ProductTypeRecord {
  return { stripeProductTypeId, key, title, description };
}

/**
 * Collects the products of one club, with the season and currency that they share. Products are
 * only appended, so ids run 1, 2, 3 without gaps, and the product with id n is at index n - 1.
 */
class DemoProducts {
  readonly products: Product[] = [];

  constructor(
    private readonly season: ClubSeason,
    private readonly currency: string,
  ) {}

  private get nextProductId(): number {
    return this.products.length + 1;
  }

  /**
   * Fills in defaults for a plain, single-payment product in the collector's season. The spread of
   * fields comes last, so a caller can replace any default, such as clubSeasonId. The cash price
   * follows cost unless fields sets it, and autoPay is on for every type but tickets.
   */
  add(type: ProductType, title: string, cost: number, fields: Partial<Product> = {}): void {
    const stripeProductId = this.nextProductId;
    this.products.push({
      stripeProductId,
      stripeProductTypeId: type,
      title,
      displayName: null,
      description: '',
      currency: this.currency,
      vat: 0,
      cost,
      costCash: cost,
      clubSeasonId: this.season.clubSeasonId,
      instalmentCount: 1,
      instalmentCost: 0,
      instalmentPeriod: -1,
      instalmentPeriodType: 'MONTHS',
      availableFromTimestamp: -1,
      availableUntilTimestamp: -1,
      treasurerProduct: false,
      contactLabelIds: [],
      boughtContactLabelIds: [],
      concessionaryProducts: [],
      displayOptions: null,
      autoPay: type !== ProductType.Ticket,
      clubMedias: [],
      currentStripeInvoiceProductId: 10_000 + stripeProductId,
      createdTimestamp: this.season.startTimestamp,
      deletedTimestamp: -1,
      ...fields,
    });
  }

  /** Adds a product that also has other sizes or lower prices. `prices` contains these, by name. */
  addWithConcessions(
    type: ProductType,
    title: string,
    cost: number,
    prices: Record<string, number>,
    fields: Partial<Product> = {},
  ): void {
    // Read before add is called, because the concessions need the id of a product that isn't in
    // the list yet. add then computes the same id, as nothing is pushed in between.
    const baseProductId = this.nextProductId;
    // The position of a name in prices becomes the index in its id, so reordering the names
    // changes the ids of the concessions.
    const concessionaryProducts = Object.entries(prices).map(([name, price], index) =>
      createDemoConcession(baseProductId, index, name, price),
    );
    this.add(type, title, cost, { concessionaryProducts, ...fields });
  }
}

/**
 * Builds one concession, whose invoice product id follows the same rule as for products: 10,000
 * plus its own id. A name that concessionTypeIds lacks gets type 9, so several unknown names would
 * share that type.
 */
function createDemoConcession(baseProductId: number, index: number, name: string, cost: number): Concession {
  const stripeProductId = concessionProductId(baseProductId, index);
  return {
    stripeProductId,
    baseProductId,
    title: name,
    cost,
    costCash: cost,
    currentStripeInvoiceProductId: 10_000 + stripeProductId,
    deletedTimestamp: -1,
    concession: { stripeConcessionId: concessionTypeIds[name] ?? 9, concessionType: name },
  };
}

/**
 * Gives each concession an id derived from its base product: for base 13, index 0 gives 1013 and
 * index 1 gives 2013. These ids stay distinct from each other and from product ids as long as base
 * ids are below 1000.
 */
const concessionProductId = (baseProductId: number, index: number): number =>
  1000 * (index + 1) + baseProductId;

const concessionTypeIds: Record<string, number> = { Student: 1, 'Under 16': 2, Small: 3, Large: 4 };

/**
 * Creates the products of a demo club. The ticket for the winter ball has to be the first one, because demo events sell
 * the product with the id 1.
 */
export function createDemoProducts(
  world: World,
  club: string,
  [currentSeason, previousSeason]: ClubSeason[],
): Product[] {
  const teams = world.teamsOf(club).filter(({ kind }) => kind === 'team');
  // Without a team or a current season there is nothing to sell, so the club gets an empty list,
  // which createDemoGroups also accepts.
  if (!teams.length || !currentSeason) return [];

  // The match is case-sensitive and works anywhere in the name: "Under 14s" and "Minis" are
  // junior, and every other team counts as adult.
  const isJuniorTeam = ({ name }: { name: string }) => /Under|Year|Mini/.test(name);
  const juniorTeamIds = teams.filter(isJuniorTeam).map(({ teamId }) => teamId);
  const adultTeamIds = teams.filter((team) => !isJuniorTeam(team)).map(({ teamId }) => teamId);
  const currency = world.clubs.get(club)?.currency.toLowerCase() ?? 'gbp';
  const demo = new DemoProducts(currentSeason, currency);
  const { Ticket, MatchFee, Pass, Fine, Membership } = ProductType;
  const required = { requiredByTeams: true, requiredDueDate: currentSeason.startTimestamp + 45 * DAY_MS };
  const passOptions = { displayOptions: { newsfeed: true, membershipOptions: true } };

  demo.add(Ticket, 'Winter ball ticket', 25, { canDefer: true });
  demo.addWithConcessions(MatchFee, 'Match fee', 8, { Student: 4 });
  // This product is optional, so later ids shift with it: "Social evening" has id 4 in a club with
  // junior teams and 3 in one without.
  if (juniorTeamIds.length) {
    demo.add(MatchFee, 'Junior match fee', 3, { contactLabelIds: juniorTeamIds });
  }
  demo.addWithConcessions(Ticket, 'Social evening', 12, { 'Under 16': 6 });
  demo.add(Ticket, 'Training session', 5);
  demo.add(Pass, '10-session training pass', 40, passOptions);
  demo.add(Fine, 'Late for kick-off', 2);
  demo.add(Fine, 'Red card', 15);
  const forAdults = { contactLabelIds: adultTeamIds, ...required };
  demo.addWithConcessions(Membership, 'Adult membership', 180, { Student: 90 }, forAdults);
  demo.add(Membership, 'Junior membership', 95, { contactLabelIds: juniorTeamIds, ...required });
  if (previousSeason) {
    // Overrides the collector's season, so this is the one product that belongs to the previous
    // season.
    demo.add(MatchFee, 'Match fee', 7, { clubSeasonId: previousSeason.clubSeasonId });
  }
  demo.add(Pass, '5-session training pass', 22, passOptions);
  addDemoMerchandise(demo, world, club);
  // Here cost is the price of one instalment. Three payments of 60, one month apart, add up to
  // 180, the same as the adult membership paid at once.
  demo.add(Membership, 'Adult membership in instalments', 60, {
    contactLabelIds: adultTeamIds,
    instalmentCount: 3,
    instalmentCost: 60,
    instalmentCostCash: 60,
    instalmentPeriod: 1,
  });
  return demo.products;
}

/** Adds merchandise and a donation, with pictures. */
function addDemoMerchandise(demo: DemoProducts, world: World, club: string): void {
  const displayOptions = { paymentPage: true, newsfeed: true, checkout: true };
  // Predicts the id that the next add will give, because displayOrder needs it before the hoodie
  // exists. No product may be added between this line and that call.
  const hoodieId = demo.products.length + 1;
  const smallHoodieId = concessionProductId(hoodieId, 0);
  const largeHoodieId = concessionProductId(hoodieId, 1);
  // Small has to come first and Large second, to match the indexes 0 and 1 used for their ids
  // above. Medium is missing because the base product itself is that size; displayOrder puts it
  // between the two.
  const hoodieSizes = { Small: 32, Large: 32 };
  demo.addWithConcessions(ProductType.Merchandise, 'Club hoodie', 32, hoodieSizes, {
    displayName: 'Medium',
    description: 'Warm, and in our colours.',
    vat: 0.2,
    clubMedias: [createProductPhoto(world, club, 'lineUp')],
    displayOptions: {
      ...displayOptions,
      selectionPrompt: 'Size',
      displayOrder: [smallHoodieId, hoodieId, largeHoodieId],
    },
  });
  demo.add(ProductType.Merchandise, 'Water bottle', 6.5, {
    vat: 0.2,
    clubMedias: [createProductPhoto(world, club, 'training')],
    displayOptions,
  });
  demo.add(ProductType.Donation, 'New floodlights', 10, {
    description: 'So that we can train in the winter.',
    clubMedias: [createProductPhoto(world, club, 'ground')],
    displayOptions,
  });
}

/**
 * Registers a drawn scene in storage and returns the media record that points to it. The club has
 * to be in world.clubs, or the destructuring throws. The path depends only on club and kind, so
 * two products of a club with the same kind would share one file.
 */
function createProductPhoto(world: World, club: string, kind: SceneKind): ClubMedia {
  const { dravoVoucherId, branding } = world.clubs.get(club)!;
  const colours: [string, string] = [branding.bgColor ?? '#7b1e3e', branding.highlight ?? '#8fcbec'];
  const folder = `clubs/${dravoVoucherId}/media/product-${kind}`;
  const path = `${folder}/originals/original.jpg`;
  const drawPhoto = () => new FileResponse('image/svg+xml', drawScene(kind, 7, colours));
  // Storage receives the function and not a finished picture, so nothing is drawn on this line.
  // The colours are already fixed by then, and later changes to the branding don't reach this
  // drawing.
  storageOf(world).saveWhenNeeded(path, drawPhoto);
  return createMedia(world, {
    dravoVoucherId,
    mediaDirectory: folder,
    thumbsDirectory: `${folder}/thumbnails`,
    optimisedDirectory: `${folder}/optimised`,
    thumbnailStatus: 'success',
    tags: 'PRODUCT',
    originalFileName: `${kind}.jpg`,
    originalExt: 'jpg',
    originalFileLocation: path,
    originalWidth: 1200,
    originalSize: 180_000,
    totalStorageSize: 240_000,
    mimeType: 'image/jpeg',
    orderIndex: 0,
  });
}

/** Creates a group for the demo’s passes, so that the shop shows them as one product in several sizes. */
export function createDemoGroups(products: Product[]): ProductGroup[] {
  const passes = products.filter(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Pass);
  const [firstPass] = passes;
  // A group needs at least two passes to offer a choice. The check on firstPass also lets the
  // compiler know that it is defined below.
  if (!firstPass || passes.length < 2) return [];

  // The group takes its season from the first pass, and the links keep the order of products, so
  // the 10-session pass comes before the 5-session one.
  const group = {
    productGroupId: 1,
    clubSeasonId: firstPass.clubSeasonId,
    heading: 'Training passes',
    description: 'Cheaper than paying each time, and valid for the whole season.',
    linkedProducts: passes.map(({ stripeProductId, title }) => ({
      stripeProductId,
      groupDisplayName: title,
    })),
    clubMedia: null,
  };
  return [group];
}
