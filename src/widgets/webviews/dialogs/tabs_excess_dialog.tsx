import { Explanation } from "../../common/explanation.tsx";

export default function TabsExcessDialog() {
  return (
    <Explanation
      title="Too many tabs?"
      paragraphs={["Remember you can close tabs by double or triple tapping them!", "See Tips for more information!"]}
    />
  );
}
