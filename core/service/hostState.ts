/** What every part of the host may read of its run, and a few of them change. */
export const hostState = {
  /** Whether closing the main window quits the program; else it hides the window. */
  closeNow: true,
  /** A broadcast that demands attention is shown: the window can be neither closed nor minimised. */
  isBrodcast: false,
  /** Id of this installation; the chat server knows it as the hardware id. */
  myHWND: "",
};
