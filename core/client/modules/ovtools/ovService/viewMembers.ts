/**
 * The complete utility object, including the members that draw something. The login screen, and tests without a page,
 * only need members.ts.
 */
import "./members.ts";
import "./ovServiceChat.ts";
import "./pageTools.ts";
