/** State of the running host that its modules share. */
export const hostState = {
  /** Whether closing the main window quits the program. If not, the window is only hidden. */
  closeNow: true,
  /** Whether a broadcast that demands attention is shown. The window can't be closed or minimised then. */
  isBrodcast: false,
  /** The ID of this installation, which the chat server calls the hardware ID. */
  myHWND: "",
};
