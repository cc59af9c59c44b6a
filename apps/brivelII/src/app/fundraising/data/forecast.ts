/** The data about a club that its forecast depends on. */
export interface ForecastAnswers {
  noOfMembers: number;
  /** The number of junior members, or 0 if there are none. */
  noOfJuniors: number;
  ownClubhouse: boolean;
  sport: string;
}

/** The expected amounts in pounds. */
export interface ForecastTotals {
  fundraisingTotal: number;
  profitInPizza: number;
  giveShopProfit: number;
  webRewardsProfit: number;
  lotteryProfit: number;
}

/**
 * The assumptions behind the forecast, from the results of other clubs. Uptakes are shares of the members, and all
 * amounts are in pounds.
 */
export const assumptions = {
  pizzaNights: 12,
  pizzaProfit: 7.2,
  pizzaUptake: 0.19,
  ovenCost: 1500,
  giveShopUptake: 0.25,
  giveShopRevPerMember: 80,
  webRewardsUptake: 0.25,
  webRewardsRevPerMember: 15,
  lotteryUptake: 0.15,
  lotteryRevPerMember: 60,
};

/** Clubs for these sports have more evenings in their clubhouse. */
const summerSports = ['Cricket'];

export function calculateForecast({
  noOfMembers,
  noOfJuniors,
  ownClubhouse,
  sport,
}: ForecastAnswers): ForecastTotals {
  // Parents of juniors help, too. So each junior counts as one and a half members.
  const members = noOfMembers + 1.5 * noOfJuniors;
  const { giveShopRevPerMember, giveShopUptake, webRewardsRevPerMember, webRewardsUptake } = assumptions;
  const profitInPizza = ownClubhouse ? pizzaProfitOf(members, sport) : 0;
  const giveShopProfit = giveShopRevPerMember * giveShopUptake * members;
  const webRewardsProfit = webRewardsRevPerMember * webRewardsUptake * members;
  const lotteryProfit = assumptions.lotteryRevPerMember * assumptions.lotteryUptake * members;
  const fundraisingTotal = Math.max(0, profitInPizza) + giveShopProfit + webRewardsProfit + lotteryProfit;
  return { fundraisingTotal, profitInPizza, giveShopProfit, webRewardsProfit, lotteryProfit };
}

/** The profit from pizza evenings in the clubhouse. It is negative if they don't earn the price of the oven. */
function pizzaProfitOf(members: number, sport: string): number {
  const isSummerSport = summerSports.includes(sport);
  const nights = assumptions.pizzaNights * (isSummerSport ? 1.5 : 1);
  const pizzasPerNight = 2 * assumptions.pizzaUptake * members;
  return nights * assumptions.pizzaProfit * pizzasPerNight - assumptions.ovenCost;
}
