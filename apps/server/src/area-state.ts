import type { World } from './world';

const statesOfWorlds = new WeakMap<World, unknown[]>();

/** The data of all areas that have been used so far, for tests that look into all of it. */
export const statesOf = (world: World): readonly unknown[] => statesOfWorlds.get(world) ?? [];

/**
 * Creates a function that returns an area’s data in a world. The data, with its demo records, is created when it is first
 * needed, so that an area can use the data of another.
 *
 *     export const eventsOf = areaState((world) => demoEvents(world));
 *     // in a handler, of any area
 *     eventsOf(world).get(eventFixtureId)
 */
export function areaState<State>(createState: (world: World) => State): (world: World) => State {
  const states = new WeakMap<World, State>();
  const worldsInCreation = new WeakSet<World>();
  return (world) => {
    if (states.has(world)) return states.get(world) as State;

    if (worldsInCreation.has(world)) throw new Error('Two areas wait for the demo data of each other');
    worldsInCreation.add(world);
    const state = createState(world);
    states.set(world, state);
    statesOfWorlds.set(world, [...statesOf(world), state]);
    return state;
  };
}
