import { mdiSword } from "@mdi/js";
import { Explanation } from "../../widgets/common/explanation.tsx";

const RetalsInfoDialog = () => (
  <Explanation
    icon={mdiSword}
    title="Retaliation"
    closes="Understood"
    paragraphs={[
      "A retaliation hit is an attack (hospitalisation only) made on someone that has attacked one of your faction members within the last 5 minutes. Retaliations provide a multiplier of 1.5x, and can only be claimed once on a player until they attack your faction again.",
      "This section shows targets that attacked your faction in the last 5 minutes, won the attack and have not been retaliated yet.",
      "It can make intensive use of the API if there are lots of targets available to retaliate. It updates by itself every few seconds: more updates by hand could use up the API limits of this and other sections.",
    ]}
  />
);
export default RetalsInfoDialog;
