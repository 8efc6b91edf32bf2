import { CMD } from "../../cmd/cmd.ts";

/** The state of the private call. `webrtcLogAnalyzer.ts` reads the lines that are logged here. */
export class CallStates {
  readonly list = CMD.callStates;
  /** Whether the user has placed the call. */
  isMyCall = false;
  #current: number = CMD.callStates.free;
  #ended: (state: number) => void = () => {};

  /** Sets the listener for the states that end a call. */
  setUniversalStateEvent(ended: (state: number) => void): void {
    this.#ended = ended;
  }

  /** Enters a state that ends the call. */
  setStateEvent(state: number): void {
    this.setCustomCallEvent(state);
    this.#ended(state);
  }

  /** Enters a state that doesn't end the call. */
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
