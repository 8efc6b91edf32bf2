/**
 * The whole utility object of the page, with the members that draw something. These need a page: a test that runs
 * without one imports members.ts.
 */
import "./ovServiceChat.ts";
import "./pageTools.ts";
// The last one puts everything together.
import "./members.ts";
