import { CMD } from "../../cmd/cmd.ts";

/** The reason of a call whose clients have never reached each other. */
export const noConnection = "initFailTime";

/** The course of the private call. The lines that it logs are read by the analyzer of calls. */
export class CallStates {
  readonly list = CMD.callStates;
  /** The user has placed the call himself. */
  isMyCall = false;
  #current: number = CMD.callStates.free;
  #ended: (state: number) => void = () => {};

  /** Hears of the states with which a call ends. */
  setUniversalStateEvent(ended: (state: number) => void): void {
    this.#ended = ended;
  }

  /** A state with which the call ends. */
  setStateEvent(state: number): void {
    this.setCustomCallEvent(state);
    this.#ended(state);
  }

  /** A state on the way. */
  setCustomCallEvent(state: number): void {
    this.#current = state;
    console.log(`State changed to: ${state}`);
  }

  currentState(): number {
    return this.#current;
  }

  clearState(): void {
    this.#current = CMD.callStates.free;
    this.isMyCall = false;
    console.log(`Clear State: ${this.#current}`);
  }
}
